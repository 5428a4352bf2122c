/*
 * Takes a person's reply to a review comment, checks it and sends it to the agent as a prompt. The
 * reply is added to the comment's thread from the callback for an accepted prompt, not before, so
 * a refused prompt leaves no reply behind. Both carry the same `promptId`, which ties the thread
 * to the prompt.
 */
import { z } from 'zod'
import { ReviewItemInvalidError, ReviewItemNotFoundError } from '#backend/tasks/review-items/errors.ts'
import { maxBodyLength } from '#backend/tasks/review-items/new-item.ts'
import { replyPrompt } from '#backend/tasks/review-items/reply-prompt.ts'
import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { reportFailure } from './carried-items.ts'

/** Requests with people's answers in the threads of comments, which the agent gets as prompts. */
export const createReviewReplyHandlers = ({
  agent,
  reviewItems,
  commentLines,
}: Pick<BackendServices, 'agent' | 'reviewItems' | 'commentLines'>) =>
  ({
    async sendReviewReply(input) {
      const { data: reply } = replyInput.safeParse(input)
      if (!reply) throw new ReviewItemInvalidError('malformed reply')
      const { taskId, itemId, sessionId, promptId, body } = reply
      // The item is read after this wait, so the prompt is built from its state at that point and
      // not from an earlier one.
      await commentLines.follow({ taskId })
      const item = reviewItems.get(itemId)
      // An item of another task gets the same error as one that doesn't exist. The optional access
      // covers both cases in one comparison.
      if (item?.taskId !== taskId) throw new ReviewItemNotFoundError(itemId)
      if (item.kind !== 'comment') throw new ReviewItemInvalidError('only a comment has replies')
      if (body.trim() === '') throw new ReviewItemInvalidError('empty reply')
      if (body.length > maxBodyLength) throw new ReviewItemInvalidError('body too long')

      const addReply = () => {
        try {
          reviewItems.addReply({ ...reply, author: 'user' })
        } catch (err) {
          // The comment was deleted before the agent had the reply.
          if (!(err instanceof ReviewItemNotFoundError)) throw err
        }
      }
      await agent.sendPrompt(sessionId, {
        text: replyPrompt(item, body, agent.findSessionRecord(sessionId)?.worktreePath),
        promptId,
        composer: true,
        // A reply whose comment has vanished in the meantime is dropped quietly by `addReply`;
        // other errors go to `reportFailure`.
        onAccepted: () => reportFailure('sendReviewReply', addReply),
      })
    },
  }) satisfies HandlerSet<'agent'>

const replyInput = z.object({
  taskId: z.string(),
  itemId: z.string(),
  sessionId: z.string(),
  body: z.string(),
  promptId: z.string(),
  seenUpTo: z.number().nullable().catch(null),
})
