import type { WorktreeEntry } from '#common/git/worktrees.ts'
import { findRepo, type TaskParts } from '../service/task-parts.ts'
import { claimWorktreeLock, releaseWorktreeLock } from './worktree-locks.ts'

type LockParts = Pick<TaskParts, 'db' | 'git' | 'logger'>

/** Worktrees by repository id, so that an operation on many tasks lists those of each repository once. */
export type DiscoveryCache = Map<string, Promise<WorktreeEntry[]>>

/**
 * Releases the locks of a task's worktrees. `retiring` are the tasks that leave at the same time, and must not take
 * over a lock. Never fails.
 */
export const releaseTaskWorktreeLocks = (
  parts: LockParts,
  taskId: string,
  operation: string,
  cache: DiscoveryCache,
  retiring: readonly string[] = [],
): Promise<void> =>
  forEachLinkedWorktree(parts, taskId, cache, [operation, 'failed to unlock worktree'], (request) =>
    releaseWorktreeLock(parts, { ...request, retiring }),
  )

/** Locks the worktrees of a task that was unarchived, or stays after all. Never fails. */
export const claimTaskWorktreeLocks = (parts: LockParts, taskId: string, operation: string): Promise<void> =>
  forEachLinkedWorktree(parts, taskId, new Map(), [operation, 'failed to lock worktree'], (request) =>
    claimWorktreeLock(parts, request),
  )

async function forEachLinkedWorktree(
  { db, git, logger }: LockParts,
  taskId: string,
  cache: DiscoveryCache,
  [scope, failure]: [scope: string, failure: string],
  act: (request: Parameters<typeof claimWorktreeLock>[1]) => Promise<void>,
): Promise<void> {
  for (const { repoId, worktreeId } of db.getTaskWorktreeEntries(taskId)) {
    try {
      const repo = findRepo(db, repoId)
      if (!repo) continue
      if (!cache.has(repoId)) cache.set(repoId, git.worktreeDiscover(repo.path, repoId))
      const entry = (await cache.get(repoId)!).find(({ id }) => id === worktreeId)
      if (entry && !entry.isMainWorktree)
        await act({ repoPath: repo.path, worktreePath: entry.path, worktreeId, taskId })
    } catch (err) {
      logger.child(scope).warn(failure, { worktreeId, err })
    }
  }
}
