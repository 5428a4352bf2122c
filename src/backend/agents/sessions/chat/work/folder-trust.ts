/*
 * Grants trust without asking the user by passing a request through a chain of checks, where the
 * first that fails gives false: the kind of session, the form of the paths, their place in the
 * worktree, and at last what the marks and the launch environment say.
 */
import { isAbsolute, relative } from 'node:path'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { FolderTrustRequest } from '#backend/agents/adapters/members/chat.ts'
import { mayPreTrust } from '#backend/agents/sessions/submissions/folder-trust.ts'
import { rebuildLaunchEnv } from '../agent/agent-launch.ts'
import type { ChatSession } from '../state.ts'

/** Whether the agent may work in a folder without asking the user. It can only be told so of the session's own worktree. */
export function grantsFolderTrust(
  session: ChatSession,
  { workspace, cwd }: Pick<FolderTrustRequest, 'workspace' | 'cwd'>,
  refused: (env: Environment, workspace: string) => boolean,
): boolean {
  const { worktreePath, ephemeralProbe, initializedAdapter: adapter, orvaneTrusted, services } = session
  if (ephemeralProbe || !isAbsolute(workspace) || !isAbsolute(cwd)) return false
  // An empty relative path means the same folder, so `/w/` matches `/w` while its parent gives
  // `..`. `cwd` may lie deeper.
  if (relative(worktreePath, workspace) !== '' || !holdsPath(worktreePath, cwd)) return false
  const env = session.folderTrustEnv ?? rebuildLaunchEnv(session)
  const isMarked = orvaneTrusted || services.preTrusts(worktreePath)
  const isTrusted = (folder: string) => adapter.terminalFolderTrusted?.(env, folder) === true
  // `refused` has the last word, and is asked only about what would otherwise be granted.
  return mayPreTrust(worktreePath, isMarked ? [worktreePath] : [], isTrusted) && !refused(env, workspace)
}
