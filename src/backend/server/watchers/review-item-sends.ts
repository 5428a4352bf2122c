import type { SessionUpdate } from '#common/session/updates.ts'
import type { ReviewItems } from '#backend/tasks/review-items/review-items.ts'

/** Follows what becomes of prompts. When one is taken back, its comments must be sent again. */
export const followReviewItemSends =
  ({ revertSend }: Pick<ReviewItems, 'revertSend'>) =>
  (sessionId: string, update: SessionUpdate): void => {
    if (update.type === 'prompt_dropped' && update.reason !== 'delivered') revertSend(sessionId, update.promptId)
  }
