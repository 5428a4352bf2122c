/*
 * Builds the handlers for review items, mostly by parsing the arguments and passing them on to the
 * store. Listing and creating also involve commentLines, whose follow step has to finish before
 * the store is read for the answer.
 */
import { z } from 'zod'
import type { BackendServices } from '../services.ts'
import { checked, id, optionalText } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

/**
 * Requests about the comments on a task's changes and notes. The store refuses an invalid new item with a message of
 * its own.
 */
export const createReviewItemHandlers = ({
  reviewItems,
  commentLines,
}: Pick<BackendServices, 'reviewItems' | 'commentLines'>) =>
  ({
    listReviewItems: checked([id], async (taskId) => {
      // Awaited before the list is read, so that whatever this step changes in the store is part
      // of the answer.
      await commentLines.follow({ taskId })
      return reviewItems.list(taskId)
    }),
    async createReviewItem(input) {
      const item = reviewItems.create(input)
      await commentLines.follow(item)
      // Read again because following may have changed the stored item; the created one is the
      // fallback when the store no longer has it.
      return reviewItems.get(item.id) ?? item
    },
    updateReviewItemBody: checked([id, id, z.string()], (taskId, itemId, body) =>
      reviewItems.updateBody(taskId, itemId, body),
    ),
    deleteReviewItems: checked([id, ids], (taskId, itemIds) => reviewItems.remove(taskId, itemIds)),
    attachReviewItems: checked([id, ids, id, optionalText], (taskId, itemIds, sessionId, reclaimPromptId) =>
      reviewItems.attach(taskId, itemIds, sessionId, reclaimPromptId),
    ),
    detachReviewItems: checked([id, ids], (taskId, itemIds) => reviewItems.detach(taskId, itemIds)),
    resolveReviewItems: checked([id, ids], (taskId, itemIds) => reviewItems.resolve(taskId, itemIds)),
    reopenReviewItems: checked([id, ids], (taskId, itemIds) => reviewItems.reopen(taskId, itemIds)),
    markReviewItemsRead: checked([id, ids, z.number()], (taskId, itemIds, upTo) =>
      reviewItems.markRead(taskId, itemIds, upTo),
    ),
    markReviewItemUnread: checked([id, id], (taskId, itemId) => reviewItems.markUnread(taskId, itemId)),
  }) satisfies HandlerSet<'app'>

/**
 * Can stand below its uses, as it is read only when the factory is called. An empty list passes.
 */
const ids = z.array(id)
