import { mkdir, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { WorktreeCreateAnswer, WorktreeEntry } from '#common/git/worktrees.ts'
import { fillWorktreeRoot } from '#common/repositories/root-template.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { validateEntityName } from '#common/text/entity-name.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { readWorktreeAdminSnapshot } from '#backend/repos/discovery/admin-snapshot.ts'
import { commandFailed } from '#backend/repos/errors/git-command-error.ts'
import { findAtPath, worktreeIdOf } from '#backend/repos/worktrees/worktree-entry.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import type { PlaceContext } from './place-context.ts'

const maxFolderNameLength = 60

function folderNameOf(branch: string): string {
  const name = Array.from(branch.replace(/[/<>"|]+/g, '-'))
    .slice(0, maxFolderNameLength)
    .join('')
    .replace(/\.+$/, '')
  return validateEntityName(name, []).ok ? name : `branch-${name}`
}

/**
 * Finds a free path and creates the folder, so that a repository with the same name, which shares the root, can't take
 * it, too.
 */
async function reserveFreePath({ db, git, logger }: PlaceContext, { repoId, repoPath }: RepoConfig, branch: string) {
  const root = realPathSoFar(fillWorktreeRoot(git.worktreeGetDefaultRoot(), repoPath))
  await mkdir(root, { recursive: true })
  // Git makes none where it still knows one whose folder was deleted by hand.
  const { worktreePaths = [] } = (await readWorktreeAdminSnapshot(repoPath, logger)) ?? {}
  const known = new Set(worktreePaths.map((path) => locationKey(path)))
  const name = folderNameOf(branch)
  for (let number = 1; ; number++) {
    const path = join(root, number === 1 ? name : `${name}-${number}`)
    // A worktree's id comes from its path: a task whose worktree lay here would take the new one for its own.
    if (known.has(locationKey(path)) || db.boundTaskIds(worktreeIdOf(repoId, path)).length > 0) continue
    try {
      await mkdir(path)
      return path
    } catch (err) {
      if (codeOf(err) !== 'EEXIST') throw err
    }
  }
}

/** Creates a worktree at a free path under the root for worktrees, and answers it. */
export async function createAtFreePath(
  context: PlaceContext,
  config: RepoConfig,
  branch: string,
  create: (path: string) => Promise<WorktreeCreateAnswer>,
): Promise<WorktreeEntry> {
  const path = await reserveFreePath(context, config, branch)
  try {
    const entry = await findAtPath((await create(path)).worktrees, path)
    if (!entry) throw commandFailed(`Git does not list the new worktree at ${path}.`)
    return entry
  } catch (err) {
    // Only while it is empty.
    await rmdir(path).catch(() => {})
    throw err
  }
}
