import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { GetAutoAttachablePrsBatch } from '#backend/tasks/links/correlation/auto-attachable.ts'
import { attachBranchMatchedPullRequests } from '#backend/tasks/links/refresh/auto-attach.ts'

export interface PullRequestReconcile {
  reconcile(): Promise<void>
  /** Schedules a pass. Several requests within a short time cause one. */
  schedule(): void
  dispose(): void
}

/** Links the pull requests of their branches to all tasks that are not archived. */
export function createPullRequestReconcile({
  db,
  events,
  logger,
  getAutoAttachablePrsBatch,
  getOpenPullRequestHeads,
  expireBranchPullRequests,
  debounceMs = 2_000,
}: {
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  getAutoAttachablePrsBatch: GetAutoAttachablePrsBatch
  /** The branches of the person's open pull requests; undefined when not all of them could be read. */
  getOpenPullRequestHeads: () => Promise<ReadonlySet<string> | undefined>
  expireBranchPullRequests: (branches: ReadonlySet<string>) => void
  debounceMs?: number
}): PullRequestReconcile {
  let previousHeads: ReadonlySet<string> = new Set()
  let timer: NodeJS.Timeout | undefined
  let isDisposed = false

  async function reconcile(): Promise<void> {
    const scope = `reconcile ${performance.now()}`
    const tasks = db.listOpenTaskSummaries()
    const worktrees = tasks.flatMap(({ worktreeEntries }) => worktreeEntries).filter(({ goneAt }) => !goneAt)
    if (worktrees.length === 0) return

    // Only a branch that has or had an open pull request can have news; of the others the held answers stand.
    const heads = await getOpenPullRequestHeads()
    const forceBranches = heads && new Set([...heads, ...previousHeads])
    previousHeads = heads ?? previousHeads
    if (forceBranches) expireBranchPullRequests(forceBranches)
    if (isDisposed) return
    const lookups = await getAutoAttachablePrsBatch(worktrees, { forceRefresh: true, scope, forceBranches }).catch(
      (err: unknown) => {
        logger.warn('auto-attach lookup failed', { err })
        return new Map()
      },
    )
    if (isDisposed) return
    const changed = db.transaction(() =>
      tasks.flatMap((task) => attachBranchMatchedPullRequests(db, logger, task, lookups)),
    )
    for (const taskId of new Set(changed)) events.emit('task-resources-changed', { taskId })
  }

  return {
    reconcile,
    schedule() {
      if (isDisposed) return
      timer ??= setTimeout(() => {
        timer = undefined
        reconcile().catch((err: unknown) => logger.warn('reconcile failed', { err }))
      }, debounceMs).unref()
    },
    dispose() {
      isDisposed = true
      clearTimeout(timer)
    },
  }
}
