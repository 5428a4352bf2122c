/*
 * Translates between the columns of a stored comment and the review item that the rest of the
 * program reads. Reading is lenient: an unknown side, kind, author or delivery state falls back to
 * a default and doesn't throw. Only the delivery is also translated the other way here, for
 * writing.
 */
import { parseJson } from '#common/json/read.ts'
import type { ReviewItem, ReviewReply } from '#common/reviews/review-item.ts'
import type { ReviewItemReplyRow, ReviewItemRow, ReviewItemSendRow } from '#backend/storage/tables/review-items.ts'

/** A stored comment with its sends and replies, each list beginning with the oldest. */
export interface StoredReviewItem {
  row: ReviewItemRow
  sends: readonly ReviewItemSendRow[]
  replies: readonly ReviewItemReplyRow[]
  /** The session to which the comment is just being sent. */
  sendingSessionId: string | null
}

/**
 * A null commit reads as the scope `working`, and the `note` key is there just for comments on
 * notes. An unreadable quote becomes an empty list, while an unreadable excerpt stays null.
 */
export function toReviewItem({ row, sends, replies, sendingSessionId }: StoredReviewItem): ReviewItem {
  return {
    id: row.id,
    taskId: row.task_id,
    kind: row.kind === 'context' ? 'context' : 'comment',
    homeKey: row.home_key,
    worktreeId: row.worktree_id,
    root: row.root,
    path: row.path,
    side: row.side === 'deletions' ? 'deletions' : 'additions',
    startLine: row.start_line,
    endLine: row.end_line,
    quoted: readLines(row.quoted) ?? [],
    excerpt: readLines(row.excerpt),
    baseRevision: row.base_revision,
    scope: row.scope_commit === null ? 'working' : { commit: row.scope_commit },
    ...(row.note_id !== null && { note: { noteId: row.note_id, version: row.note_version ?? 1 } }),
    body: row.body,
    originSessionId: row.origin_session_id,
    delivery: deliveryOf(row),
    sends: sends.map((send) => ({ sessionId: send.session_id, promptId: send.prompt_id, sentAt: send.sent_at })),
    replies: replies.map(toReply),
    resolvedAt: row.resolved_at,
    resolvedBySessionId: row.resolved_by_session_id,
    repliesSeenAt: row.replies_seen_at,
    sending: sendingSessionId !== null,
    sendingSessionId,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

function deliveryOf({ delivery_state: state, delivery_session_id: sessionId }: ReviewItemRow): ReviewItem['delivery'] {
  // A state without a session would point nowhere, so it reads as unsent, too.
  return (state === 'attached' || state === 'sent') && sessionId ? { state, sessionId } : { state: 'unsent' }
}

const toReply = (reply: ReviewItemReplyRow): ReviewReply => ({
  author: reply.author === 'agent' ? 'agent' : 'user',
  sessionId: reply.session_id,
  promptId: reply.prompt_id,
  body: reply.body,
  createdAt: reply.created_at,
})

/**
 * Null means that there is no list. Entries that aren't strings are dropped, so `["a", 1]` gives
 * `["a"]`.
 */
function readLines(stored: string | null): string[] | null {
  const lines = stored === null ? undefined : parseJson(stored)
  return Array.isArray(lines) ? lines.filter((line) => typeof line === 'string') : null
}

/**
 * The counterpart of `deliveryOf`. Unsent clears the session column, so no old session stays
 * behind.
 */
export const deliveryColumns = (delivery: ReviewItem['delivery']) => ({
  delivery_state: delivery.state,
  delivery_session_id: delivery.state === 'unsent' ? null : delivery.sessionId,
})
