import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { prStateOf, type PrEventRecorder } from './pr-events.ts'

/** A push from a checkout of a task. */
export interface TaskPush {
  /** The commit that was pushed; null when it isn't known. */
  sha: string | null
  moves: {
    worktreeId: string
    /** The commit that the branch was at before; null when nothing had been pushed. */
    from: string | null
    /** The single pushes, oldest first. */
    steps: { from: string | null; to: string }[]
  }[]
  /** Milliseconds. */
  at: number
}

/** Notes pushes on the open pull requests of the branch that was pushed. */
export function createInsightsPushObserver({
  database,
  insights,
  logger,
}: {
  database: Pick<AppDatabase, 'isClosed' | 'getTaskWorktreeEntries' | 'listBranchPrLinks'>
  insights: { prEvents: Pick<PrEventRecorder, 'pushed'> }
  logger: ScopedLogger
}): (taskId: string, push: TaskPush) => void {
  function openPullRequests(taskId: string, worktreeId: string) {
    const bound = database.getTaskWorktreeEntries(taskId).find((entry) => entry.worktreeId === worktreeId)
    if (!bound) return []
    const links = database.listBranchPrLinks(bound.repoId, [worktreeId])
    return links.filter((link) => link.taskId === taskId && prStateOf(link) === 'open')
  }

  return (taskId, { sha, moves, at }) => {
    if (sha === null || database.isClosed()) return
    try {
      for (const { worktreeId, steps } of moves) {
        for (const { provider, url, identifier, repoId } of openPullRequests(taskId, worktreeId)) {
          for (const [step, { from, to }] of steps.entries()) {
            const push = { provider, url, identifier, taskId, repoId, headSha: to, prevSha: from, step, at }
            insights.prEvents.pushed(push)
          }
        }
      }
    } catch (err) {
      logger.warn('insights pr push lookup failed', { taskId, err })
    }
  }
}
