import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'

/** The comments on a task's changes and notes. The store checks what it is given. */
export const createReviewItemHandlers = ({ reviewItems }: Pick<BackendServices, 'reviewItems'>) =>
  ({
    listReviewItems: (taskId) => reviewItems.list(taskId),
    createReviewItem: (input) => reviewItems.create(input),
    updateReviewItemBody: (taskId, id, body) => reviewItems.updateBody(taskId, id, body),
    deleteReviewItems: (taskId, ids) => reviewItems.remove(taskId, ids),
    attachReviewItems: (taskId, ids, sessionId, reclaimPromptId) =>
      reviewItems.attach(taskId, ids, sessionId, reclaimPromptId),
    detachReviewItems: (taskId, ids) => reviewItems.detach(taskId, ids),
    resolveReviewItems: (taskId, ids) => reviewItems.resolve(taskId, ids),
    reopenReviewItems: (taskId, ids) => reviewItems.reopen(taskId, ids),
    markReviewItemsRead: (taskId, ids, upTo) => reviewItems.markRead(taskId, ids, upTo),
    markReviewItemUnread: (taskId, id) => reviewItems.markUnread(taskId, id),
  }) satisfies HandlerSet<'app'>
