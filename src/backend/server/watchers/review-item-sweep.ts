/*
 * Runs two upkeep steps on review comments, once at the start and again on the events that can
 * make them necessary. Changes of sessions lead to the sweep, changes of task resources to
 * following worktrees. Both steps share a wrapper that skips them once the database is closed and
 * logs what they throw.
 */
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { ReviewItems } from '#backend/tasks/review-items/review-items.ts'

/**
 * Detaches review comments from sessions that will never get another prompt, and moves comments along with their
 * worktrees.
 */
export function sweepReviewItemAttachments(
  events: BackendEventEmitter,
  db: Pick<AppDatabase, 'isClosed' | 'getSessionMetadata'>,
  reviewItems: Pick<ReviewItems, 'followWorktrees' | 'sweepRetiredAttachments'>,
  logger: ScopedLogger,
): () => void {
  const unlessClosed = (step: () => void) => () => {
    if (db.isClosed()) return
    try {
      step()
    } catch (err) {
      // An error ends here, so a failed sweep at the start still lets the follow step and the
      // subscriptions go ahead.
      logger.warn('review item sweep failed', { err })
    }
  }
  // A session is live only if its metadata exists and says archived is false. For an unknown
  // session the comparison is undefined === false, so it counts as retired.
  const sweep = unlessClosed(() =>
    reviewItems.sweepRetiredAttachments((sessionId) => db.getSessionMetadata(sessionId)?.archived === false),
  )
  const follow = unlessClosed(() => reviewItems.followWorktrees())
  sweep()
  follow()
  // The wrapped functions are made once and kept, because off removes a listener only when given
  // the same function.
  events.on('archived-sessions-changed', sweep).on('sessions-changed', sweep).on('task-resources-changed', follow)
  return () =>
    void events
      .off('archived-sessions-changed', sweep)
      .off('sessions-changed', sweep)
      .off('task-resources-changed', follow)
}
