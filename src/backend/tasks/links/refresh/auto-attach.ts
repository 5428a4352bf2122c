/*
 * Turns the answers of finished branch lookups into stored links of one task. For each worktree it
 * takes the lookup under that worktree's key and attaches the rows one by one, first writing the
 * link and then its snapshot. Failures are logged and the loop goes on, so one bad lookup or write
 * doesn't cost the task its other pull requests.
 */
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { worktreeKey, type AutoAttachableLookups } from '../correlation/auto-attachable.ts'
import type { WorktreeRef } from '../correlation/branch-candidates.ts'
import { toPullRequestSnapshot } from '../snapshots/item-snapshots.ts'
import { findLinkBindings } from '../snapshots/link-bindings.ts'

/** Links the pull requests of a task's branches to the task. Answers the tasks whose links changed. */
export function attachBranchMatchedPullRequests(
  db: AppDatabase,
  logger: ScopedLogger,
  { id: taskId, worktreeEntries }: { id: string; worktreeEntries: readonly WorktreeRef[] },
  lookups: AutoAttachableLookups,
): string[] {
  const changed = new Set<string>()

  function attach({ providerId, pullRequest }: ProviderPullRequestRow, scopeRepoId: string): void {
    const { url, number, timestampCreatedAt: createdAt } = pullRequest
    try {
      // The task may hold it under another spelling of its address, or have set it aside.
      if (!url || findLinkBindings(db.listTaskLinks(taskId), url).length > 0) return
      // The scope is the repository of the worktree whose branch matched.
      const link = { url, providerId, identifier: String(number), scopeRepoId, createdAt }
      if (!db.addTaskPrLink(taskId, { ...link, provenance: { addedBy: 'system' } })) return
    } catch (err) {
      return logger.warn('auto-attach write failed', { taskId, url, err })
    }
    // Noted before the snapshot is written, so the new link is reported even if that step fails.
    changed.add(taskId)
    try {
      // The snapshot can change other tasks too, so the answer may hold more than this task's id.
      for (const id of db.refreshLinkSnapshot('pr', url, providerId, toPullRequestSnapshot(pullRequest)))
        changed.add(id)
    } catch (err) {
      logger.warn('auto-attach snapshot capture failed', { taskId, url, err })
    }
    logger.info('auto-attached branch-matched PR', { taskId, url, providerId })
  }

  for (const { repoId, worktreeId } of worktreeEntries) {
    const lookup = lookups.get(worktreeKey({ repoId, worktreeId }))
    if (lookup?.status === 'rejected') {
      logger.warn('auto-attach lookup failed', { taskId, repoId, worktreeId, err: lookup.reason })
    } else {
      // A worktree without a lookup counts as one without pull requests.
      for (const row of lookup?.value ?? []) attach(row, repoId)
    }
  }
  return [...changed]
}
