/*
 * Answers what state a repository is in. The `status` read takes a snapshot, then counts the
 * commits ahead of the base and looks for a paused operation at the same time, and merges all of
 * it into one record. The worktree read asks git directly, without the snapshots or the count.
 */
import { LruCache } from '#common/collections/lru-cache.ts'
import type { StatusAnswer } from '#common/git/status.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import { withinBudget } from '../facade/read-budget.ts'
import { toStatusRecord } from '../facade/records.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import type { StatusSnapshots } from '../files/status-snapshots.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from './parts.ts'

/**
 * Bounds the memory that is spent on repositories and branches seen once.
 */
const maxHeldCounts = 512

export function createStatusReads({ lib, trash }: Pick<GitServiceParts, 'lib' | 'trash'>, snapshots: StatusSnapshots) {
  /** For when measuring fails. Otherwise the engine's cache holds the count, and knows when it is out of date. */
  const lastCounts = new LruCache<string, number | null>({ maxEntries: maxHeldCounts })

  async function countAheadOfBase(repo: RepositoryHandle, branch: string | undefined): Promise<number | null> {
    // NUL can occur neither in a path nor in a branch name, so two pairs cannot share a key.
    const key = `${repo.path}\0${branch ?? ''}`
    const measured = await withinBudget((signal) => repo.branches.getAheadOfBase(branch, {}, signal)).catch(
      goOnWithout('a new count against the base'),
    )
    // Against its own upstream the default branch has `ahead` already.
    if (measured) lastCounts.set(key, measured.base && measured.base.tier !== 'upstream' ? measured.base.ahead : null)
    // After a failed or overlong measurement this is the count from an earlier call, or null if
    // none is held.
    return lastCounts.get(key) ?? null
  }

  return {
    status: repositoryOperation(lib, async (repo, options?: { fresh?: boolean }): Promise<StatusAnswer> => {
      const { status, readAt, ...untracked } = await snapshots.read(repo, options)
      const [aheadOfBase, paused] = await Promise.all([
        countAheadOfBase(repo, status.branch === '(detached)' ? undefined : status.branch),
        repo.pausedOps.getPausedOperationStatus(),
      ])
      return { ...toStatusRecord(status, aheadOfBase, untracked, paused?.type), readAt, canTrash: trash !== undefined }
    }),

    /** Raises git's failure: callers act on a clean answer. */
    getWorktreeSnapshot: repositoryOperation(lib, async (repo, { ignoreUntracked = false } = {}) => {
      // Without untracked files, a worktree whose only changes are new files is not dirty.
      const { sha, branch, files } = await repo.status.readStatus({ untracked: ignoreUntracked ? 'no' : 'normal' })
      return {
        head: sha === '(initial)' ? null : sha,
        branch: branch === '(detached)' ? null : branch,
        dirty: files.length > 0,
      }
    }),
  }
}
