import type { SessionUpdate } from '#common/session/updates.ts'
import type { ReviewItems } from '#backend/tasks/review-items/review-items.ts'

/** Sees what becomes of prompts: comments that went with one which is taken back are to be sent again. */
export const followReviewItemSends =
  ({ revertSend }: Pick<ReviewItems, 'revertSend'>) =>
  (sessionId: string, update: SessionUpdate): void => {
    if (update.type === 'prompt_dropped' && update.reason !== 'delivered') revertSend(sessionId, update.promptId)
  }
