/*
 * Turns a listed worktree into the shape of a discovered one, and writes such a record to the
 * database. The two functions don't call each other, so a caller that has a listed entry converts
 * it first and then records the result.
 */
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import { folderIdOfWorktreeId } from '#common/terminal/calls.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { DiscoveredWorktree } from '#backend/repos/discovery/task-binding.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Notes a worktree in the database. `createdBy` is null for one that existed already. Never fails. */
export function recordWorktreeInRegistry(
  db: AppDatabase,
  logger: ScopedLogger,
  repoId: string,
  { worktreeId, worktreePath: path, branch, head, isMainWorktree: isMain, base }: DiscoveredWorktree,
  createdBy: 'user' | 'agent' | null,
  sessionId: string | null = null,
): void {
  // An id that holds a folder id gets no row, and no log entry either.
  if (folderIdOfWorktreeId(worktreeId) !== undefined) return
  try {
    db.upsertWorktree({ id: worktreeId, repoId, path, branch, head, isMain, base, createdBy, sessionId })
  } catch (err) {
    // The caller gets no sign of a failed write except this warning, and goes on without the row.
    logger.warn('failed to record worktree in registry', { repoId, worktreeId, err })
  }
}

/**
 * An empty head becomes null here, whereas the branch is passed on unchanged.
 */
export const toPlace = (entry: WorktreeEntry, base: string | null = null): DiscoveredWorktree => ({
  worktreePath: entry.path,
  worktreeId: entry.id,
  branch: entry.branch,
  head: entry.head || null,
  isMainWorktree: entry.isMainWorktree,
  base,
})
