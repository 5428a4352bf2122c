/*
 * Lets agents list the user's review comments on a task and answer, resolve or reopen them. The
 * list tool settles the task, has the comment lines followed and then cuts a page of rows. The
 * reply tool starts from a single comment, checks that the session may answer it and stores reply
 * and status in one transaction. Both touch only review items of kind `comment`; another kind is
 * refused as if its id were unknown.
 */
import { z } from 'zod'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { CommentLines } from '#backend/tasks/review-items/comment-lines.ts'
import { maxBodyLength } from '#backend/tasks/review-items/new-item.ts'
import type { ReviewItems } from '#backend/tasks/review-items/review-items.ts'
import { requireFamily, type ContentGround } from '../content/content-ports.ts'
import { listAnswer, recordAnswer } from '../server/answers.ts'
import { cutPage, pagingArguments } from '../server/paging.ts'
import { badArgument, unknownId } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { resolveTaskId, taskIdArgument } from '../tasks/task-target.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'

export interface ReviewPorts extends Pick<ContentGround, 'db' | 'family'> {
  reviewItems: Pick<ReviewItems, 'list' | 'get' | 'addReply' | 'resolve' | 'reopen'>
  commentLines: CommentLines
}

/**
 * The most lines of code that a row repeats. Of 20 lines, 12 are shown and `more` says 8; with 12
 * or fewer, `more` is left undefined.
 */
const commentCodeLines = 12

export function createReviewTools(ports: ReviewPorts): ToolFamily {
  const { db, reviewItems, commentLines } = ports

  const list = defineTool({
    name: 'review_comment_list',
    description:
      "Lists the comments that the user left in Orvane on lines of a task's changes and notes, with their replies. Those on a pull request's host are not among them.",
    readOnly: true,
    inputSchema: {
      taskId: taskIdArgument,
      status: z.enum(['open', 'resolved', 'all']).default('open').describe('Which comments: open by default.'),
      ...pagingArguments(),
    },
    async handler({ status, ...args }, { callerSessionId }) {
      const taskId = resolveTaskId(db, callerSessionId, args.taskId)
      // Awaited before the items are read, so the rows show the lines as they are after it.
      await commentLines.follow({ taskId })
      // Two yes-or-no answers are compared: with status `open`, a null `resolvedAt` gives true on
      // both sides and the comment stays; with `resolved`, the same comment gives true against
      // false and drops out.
      const comments = reviewItems
        .list(taskId)
        .filter(({ kind }) => kind === 'comment')
        .filter(({ resolvedAt }) => status === 'all' || (resolvedAt === null) === (status === 'open'))
      // The filters come before the cut, so a page is filled with matching comments only.
      const { header, rows } = cutPage('review_comment_list', comments, args)
      return listAnswer(
        header,
        rows.map((comment) => commentRow(comment, callerSessionId)),
      )
    },
  })

  const reply = defineTool({
    name: 'review_comment_reply',
    description:
      'Answers a review comment in its thread, where the user reads it beside the lines. Resolve it only when you did what it asks; leave a question open.',
    inputSchema: {
      commentId: z.string().describe('The comment (comment:…), from your prompt or review_comment_list.'),
      body: z
        .string()
        .max(maxBodyLength)
        .optional()
        .describe('A sentence or two of markdown: what you did, or why not.'),
      resolve: z.boolean().optional().describe('true resolves the comment, false opens it again.'),
    },
    handler({ commentId, body, resolve }, { callerSessionId: sessionId }) {
      const { raw: itemId } = parseToolId(commentId, 'comment', 'commentId')
      const comment = reviewItems.get(itemId)
      // A missing item has no kind either, so this one test covers both an unknown id and an item
      // that is no comment.
      if (comment?.kind !== 'comment') throw unknownId('comment', itemId, 'review_comment_list')
      const { taskId, sends } = comment
      // A session to which the comment was once sent may answer it even when the task is outside
      // its family. Any other session has to pass the family check, which comes before anything is
      // changed.
      if (!sends.some((send) => send.sessionId === sessionId)) requireFamily(ports, sessionId, taskId)
      // A body of only spaces becomes empty and counts as none.
      const text = body?.trim()
      if (!text && resolve === undefined) throw badArgument('Pass body or resolve, or both.')

      const last = comment.replies.at(-1)
      // Skips a reply that repeats the thread's last one from the same session, so a repeated call
      // doesn't post twice. The same text after someone else's reply is new again.
      const isNewReply = Boolean(text) && !(last?.sessionId === sessionId && last.body === text)
      const wasResolved = comment.resolvedAt !== null
      // Without `resolve` the status stays as it is, so a plain reply neither resolves nor
      // reopens.
      const isResolved = resolve ?? wasResolved
      // Reply and status are stored together or not at all. The status is touched only when it
      // really changes, so resolving a resolved comment keeps its first resolution.
      db.transaction(() => {
        if (isNewReply)
          reviewItems.addReply({ taskId, itemId, author: 'agent', sessionId, promptId: null, body: text! })
        if (isResolved && !wasResolved) reviewItems.resolve(taskId, [itemId], sessionId)
        if (!isResolved && wasResolved) reviewItems.reopen(taskId, [itemId])
      })
      // `status` is given even when nothing changed, so a repeated call still learns where the
      // comment stands.
      return recordAnswer({
        id: typedId('comment', itemId),
        status: isResolved ? 'resolved' : 'open',
        replied: isNewReply || undefined,
        unchanged: (!isNewReply && isResolved === wasResolved) || undefined,
      })
    },
  })

  return { tools: [list, reply], executors: [] }
}

function commentRow(comment: ReviewItem, callerSessionId: string) {
  const { note, startLine, endLine, scope, excerpt, replies } = comment
  // The field's name tells the reader what the code is: `diff` for a stored excerpt, `quoted` when
  // the excerpt is missing or empty.
  const [field, code] = excerpt?.length ? ['diff', excerpt] : ['quoted', comment.quoted]
  // Only the latest send counts. The row names its session just when that isn't the caller, who
  // needn't be told of itself.
  const sentTo = comment.sends.at(-1)?.sessionId
  // A comment on a note is located by note and version, any other by path and root. A single line
  // reads `5`, a range `5-8`.
  return {
    id: typedId('comment', comment.id),
    ...(note
      ? { noteId: typedId('note', note.noteId), noteVersion: note.version }
      : { path: comment.path, root: comment.root }),
    lines: startLine === endLine ? String(startLine) : `${startLine}-${endLine}`,
    side: comment.side === 'deletions' ? 'removed' : undefined,
    at: scope === 'working' ? undefined : scope.commit,
    base: comment.baseRevision,
    [field]: code.slice(0, commentCodeLines),
    more: code.length > commentCodeLines ? code.length - commentCodeLines : undefined,
    body: comment.body,
    resolved: comment.resolvedAt !== null || undefined,
    // An agent had the last word.
    answered: replies.at(-1)?.author === 'agent' || undefined,
    sentTo: sentTo && sentTo !== callerSessionId ? typedId('session', sentTo) : undefined,
    replies: replies.length > 0 ? replies.map(({ author, body }) => ({ author, body })) : undefined,
  }
}
