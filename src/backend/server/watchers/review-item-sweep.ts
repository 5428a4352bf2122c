import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Frees the review comments that are attached to sessions which nobody will go on with. */
export function sweepReviewItemAttachments(
  events: BackendEventEmitter,
  db: Pick<AppDatabase, 'isClosed' | 'getSessionMetadata'>,
  reviewItems: { sweepRetiredAttachments(isLive: (sessionId: string) => boolean): void },
  logger: ScopedLogger,
): () => void {
  const sweep = () => {
    if (db.isClosed()) return
    try {
      reviewItems.sweepRetiredAttachments((sessionId) => db.getSessionMetadata(sessionId)?.archived === false)
    } catch (err) {
      logger.warn('review item sweep failed', { err })
    }
  }
  sweep()
  events.on('archived-sessions-changed', sweep).on('sessions-changed', sweep)
  return () => void events.off('archived-sessions-changed', sweep).off('sessions-changed', sweep)
}
