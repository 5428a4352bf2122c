/*
 * Turns a git write into an announcement of what it changed. The work is split around the command:
 * the first half classifies it, prepares the listener and, where HEAD's branch may move, reads
 * HEAD. The function it returns reads HEAD again where needed and notifies. The first half must
 * have finished before git starts, or the old branch is lost. Changes can be dropped on the way,
 * and when none is left, nothing is announced.
 */
import type { RepositoryChange } from '../cache/changes.ts'
import { isAbsolutePath, isAtOrBelow, resolvePath } from '../paths.ts'
import { classifyGitCommand, type GitCommandClassification } from './classify.ts'
import { parseGitCommandLine } from './command-line.ts'
import type { HeadState } from './head-state.ts'
import type { ChangedRefs, GitRunOptions } from './run-options.ts'

/** What the runner needs of its provider to turn a write into an announcement. */
export interface WriteListener {
  /** Learns which worktrees belong together. */
  prepare(repoPath: string): Promise<void>
  /** `sharedPaths` get only the changes that all worktrees share. */
  notifyChanged(
    repoPaths: readonly string[],
    changes: readonly RepositoryChange[],
    sharedPaths?: readonly string[],
    refs?: ChangedRefs,
  ): void
  readHead(repoPath: string): Promise<HeadState>
  getIgnoredWorktreeRoots(repoPath: string): Promise<readonly string[]>
}

/** Looks at a command before it runs, and answers what announces it afterwards; nothing when it changes nothing. */
export async function prepareNotify(
  listener: WriteListener,
  { cwd, configs = [], notify }: GitRunOptions,
  args: readonly string[],
): Promise<(() => Promise<void>) | undefined> {
  if (!notify || !cwd) return undefined
  const line = [...configs, ...args]
  const target = resolvePath(cwd, parseGitCommandLine(line).pathOverride ?? '')
  const classified = notify === 'infer' ? classifyGitCommand(line) : notify
  if (!classified) return undefined
  await listener.prepare(target)
  // A list given by the caller has no `changes` field. It is announced as it stands, for the
  // target alone, without a look at HEAD or at ignored worktrees.
  if (!('changes' in classified)) return async () => listener.notifyChanged([target], classified)

  const command = await withoutIgnoredWorktrees(listener, classified, target)
  if (!command) return undefined
  if (!command.movesHeadBranch) return async () => applyNotify(listener, resolvePath(cwd), target, command)
  const headBefore = await listener.readHead(target)
  return async () => {
    const moved = withMovedBranch(command, headBefore, await listener.readHead(target))
    if (moved) applyNotify(listener, resolvePath(cwd), target, moved)
  }
}

/**
 * Undefined when no change is left, which means nothing to announce. Both lists are filtered
 * alike, because `applyNotify` compares their lengths.
 */
function without(command: GitCommandClassification, ...kinds: RepositoryChange[]) {
  const keep = (changes: readonly RepositoryChange[]) => changes.filter((change) => !kinds.includes(change))
  const changes = keep(command.changes)
  return changes.length > 0 ? { ...command, changes, sharedChanges: keep(command.sharedChanges) } : undefined
}

async function withoutIgnoredWorktrees(listener: WriteListener, command: GitCommandClassification, repoPath: string) {
  const { worktreePaths, changes } = command
  // Unknown or relative paths can't be matched against the ignored roots, so the command stays
  // whole. It also does when the roots can't be read: no roots means that nothing is ignored.
  if (!worktreePaths?.every(isAbsolutePath) || !changes.includes('worktrees')) return command
  const roots = await listener.getIgnoredWorktreeRoots(repoPath).catch(() => [])
  const isIgnored = (path: string) => roots.some((root) => isAtOrBelow(resolvePath(path), root))
  return worktreePaths.every(isIgnored) ? without(command, 'worktrees', 'worktreeHead') : command
}

/** Where HEAD is unknown on either side, any branch may have moved, and none is named. */
function withMovedBranch(command: GitCommandClassification, before: HeadState, after: HeadState) {
  if (!before || !after) return command
  // A switch from `main` to `dev` names both, and a commit on `main` names it once. With HEAD
  // detached on both sides there is no branch to name, and `heads` is dropped.
  const branches = [before, after].flatMap((head) => (head === 'detached' ? [] : [head.branch]))
  if (branches.length === 0) return without(command, 'heads')
  if (!command.changes.includes('heads')) return command
  return { ...command, refs: [...new Set([...(command.refs ?? []), ...branches])] }
}

function applyNotify(listener: WriteListener, cwd: string, target: string, command: GitCommandClassification) {
  const { changes, sharedChanges, configConfinedToRefs } = command
  const refs = command.refs && { refs: command.refs, ...(configConfinedToRefs && { configConfinedToRefs }) }
  // With `/a` as `cwd`, `/b` as target and one of three changes shared, `/b` is announced with all
  // three and `/a` goes along as a shared path. If all three are shared, both are announced alike.
  if (target === cwd || sharedChanges.length === 0) listener.notifyChanged([target], changes, undefined, refs)
  else if (sharedChanges.length === changes.length) listener.notifyChanged([target, cwd], changes, undefined, refs)
  else listener.notifyChanged([target], changes, [cwd], refs)
}
