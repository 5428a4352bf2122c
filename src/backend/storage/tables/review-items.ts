import type { TableContext } from '../table-context.ts'
import { createRecordTable, nullable, number, text, type Changes } from './record-table.ts'

/** A comment or a piece of context that is attached to lines, as it is stored. Times are milliseconds. */
export interface ReviewItemRow {
  id: string
  task_id: string
  kind: string
  home_key: string
  worktree_id: string
  root: string | null
  path: string
  side: string
  start_line: number
  end_line: number
  /** The quoted lines as JSON; `excerpt` is JSON, too. */
  quoted: string
  excerpt: string | null
  base_revision: string | null
  /** The commit that was commented on; null for the working tree. */
  scope_commit: string | null
  note_id: string | null
  note_version: number | null
  body: string
  origin_session_id: string | null
  delivery_state: string
  delivery_session_id: string | null
  resolved_at: number | null
  resolved_by_session_id: string | null
  replies_seen_at: number | null
  created_at: number
  updated_at: number
}

export interface ReviewItemSendRow {
  item_id: string
  session_id: string
  prompt_id: string | null
  sent_at: number
}

export interface ReviewItemReplyRow {
  id: string
  item_id: string
  author: string
  session_id: string | null
  prompt_id: string | null
  body: string
  created_at: number
}

/** Comments and context on lines. All lists begin with the oldest. */
export interface ReviewItemStore {
  listReviewItemRows(taskId: string): ReviewItemRow[]
  getReviewItemRows(ids: string[]): ReviewItemRow[]
  /** The review items in the pending prompt of a session. */
  listAttachedReviewItemRows(): ReviewItemRow[]
  /** The open comments on the working copy of any worktree. */
  listFollowedReviewItemRows(): ReviewItemRow[]
  /**
   * The compressed text of the file in which the item's lines were last found, and the path that this file had at
   * first.
   */
  getReviewItemText(id: string): { text: Uint8Array; firstPath: string } | undefined
  setReviewItemText(id: string, text: Uint8Array): void
  /** Comments on worktrees that their task no longer has, each with the task that has the worktree now. */
  listStrayReviewItems(): { id: string; taskId: string; worktreeId: string; holderId: string }[]
  moveReviewItem(id: string, taskId: string, homeKey: string): void
  /** Adds an item. False when its id is taken. */
  insertReviewItem(row: ReviewItemRow): boolean
  updateReviewItemFields(id: string, fields: Changes<Omit<ReviewItemRow, 'id' | 'task_id'>>): boolean
  /** Deletes items with their sends and replies. */
  deleteReviewItems(ids: string[]): void

  listReviewItemSends(itemIds: string[]): ReviewItemSendRow[]
  insertReviewItemSend(row: ReviewItemSendRow): void
  deleteReviewItemSend(itemId: string, promptId: string): void
  /** The items that were sent with a prompt. */
  listReviewItemIdsForPrompt(promptId: string): string[]

  listReviewItemReplies(itemIds: string[]): ReviewItemReplyRow[]
  insertReviewItemReply(row: ReviewItemReplyRow): void
  /** Deletes the replies that came with a prompt, and answers the items that lost one. */
  deleteReviewItemRepliesForPrompt(sessionId: string, promptId: string): string[]
}

export function createReviewItemStore(context: TableContext): ReviewItemStore {
  const { db } = context
  const items = createRecordTable<ReviewItemRow>(
    context,
    'review_items',
    {
      id: text,
      task_id: text,
      kind: text,
      home_key: text,
      worktree_id: text,
      root: nullable(text),
      path: text,
      side: text,
      start_line: number,
      end_line: number,
      quoted: text,
      excerpt: nullable(text),
      base_revision: nullable(text),
      scope_commit: nullable(text),
      note_id: nullable(text),
      note_version: nullable(number),
      body: text,
      origin_session_id: nullable(text),
      delivery_state: text,
      delivery_session_id: nullable(text),
      resolved_at: nullable(number),
      resolved_by_session_id: nullable(text),
      replies_seen_at: nullable(number),
      created_at: number,
      updated_at: number,
    },
    ['id'],
  )
  const listed = 'IN (SELECT value FROM json_each(?))'
  const selectOfTask = items.select('WHERE task_id = ? ORDER BY created_at, rowid')
  const selectSome = items.select(`WHERE id ${listed} ORDER BY created_at, rowid`)
  const selectAttached = items.select(`WHERE delivery_state = 'attached' ORDER BY created_at, rowid`)
  const selectFollowed = items.select(`WHERE resolved_at IS NULL AND root IS NOT NULL AND scope_commit IS NULL
    AND side <> 'deletions' ORDER BY created_at, rowid`)
  const selectText = db.prepare<{ text: Uint8Array; firstPath: string }>(
    'SELECT text, first_path AS firstPath FROM review_item_texts WHERE item_id = ?',
  )
  const saveText = db.prepare(`INSERT INTO review_item_texts (item_id, first_path, text)
    SELECT id, path, ? FROM review_items WHERE id = ? ON CONFLICT DO UPDATE SET text = excluded.text`)
  const selectStray = db.prepare<{ id: string; taskId: string; worktreeId: string; holderId: string }>(`
    SELECT item.id, item.task_id AS taskId, item.worktree_id AS worktreeId, (
      SELECT task_id FROM task_worktrees WHERE worktree_id = item.worktree_id ORDER BY added_at DESC, task_id LIMIT 1
    ) AS holderId FROM review_items AS item
    WHERE item.home_key = item.task_id || ':' || item.worktree_id AND holderId IS NOT NULL AND NOT EXISTS (
      SELECT 1 FROM task_worktrees WHERE worktree_id = item.worktree_id AND task_id = item.task_id)`)
  const moveItem = db.prepare('UPDATE review_items SET task_id = ?, home_key = ? WHERE id = ?')
  const deleteItems = db.prepare(`DELETE FROM review_items WHERE id ${listed}`)

  const sends = createRecordTable<ReviewItemSendRow>(
    context,
    'review_item_sends',
    { item_id: text, session_id: text, prompt_id: nullable(text), sent_at: number },
    [],
  )
  const selectSends = sends.select(`WHERE item_id ${listed} ORDER BY sent_at, rowid`)
  const deleteSend = db.prepare('DELETE FROM review_item_sends WHERE item_id = ? AND prompt_id = ?')
  const selectSentWith = db.prepare<{ id: string }>(
    'SELECT DISTINCT item_id AS id FROM review_item_sends WHERE prompt_id = ?',
  )

  const replies = createRecordTable<ReviewItemReplyRow>(
    context,
    'review_item_replies',
    {
      id: text,
      item_id: text,
      author: text,
      session_id: nullable(text),
      prompt_id: nullable(text),
      body: text,
      created_at: number,
    },
    ['id'],
  )
  const selectReplies = replies.select(`WHERE item_id ${listed} ORDER BY created_at, rowid`)
  const deleteReplies = db.prepare<{ id: string }>(
    'DELETE FROM review_item_replies WHERE session_id = ? AND prompt_id = ? RETURNING item_id AS id',
  )

  return {
    listReviewItemRows: (taskId) => selectOfTask.all(taskId),
    getReviewItemRows: (ids) => selectSome.all(JSON.stringify(ids)),
    listAttachedReviewItemRows: () => selectAttached.all(),
    listStrayReviewItems: () => selectStray.all(),
    moveReviewItem: (id, taskId, homeKey) => void moveItem.run(taskId, homeKey, id),
    listFollowedReviewItemRows: () => selectFollowed.all(),
    getReviewItemText: (id) => selectText.get(id),
    setReviewItemText: (id, text) => void saveText.run(text, id),
    insertReviewItem: (row) => items.insert(row),
    updateReviewItemFields: (id, fields) => items.update({ id }, fields),
    deleteReviewItems: (ids) => void deleteItems.run(JSON.stringify(ids)),

    listReviewItemSends: (itemIds) => selectSends.all(JSON.stringify(itemIds)),
    insertReviewItemSend: (row) => void sends.insert(row),
    deleteReviewItemSend: (itemId, promptId) => void deleteSend.run(itemId, promptId),
    listReviewItemIdsForPrompt: (promptId) => selectSentWith.all(promptId).map(({ id }) => id),

    listReviewItemReplies: (itemIds) => selectReplies.all(JSON.stringify(itemIds)),
    insertReviewItemReply: (row) => void replies.insert(row),
    deleteReviewItemRepliesForPrompt: (sessionId, promptId) => [
      ...new Set(deleteReplies.all(sessionId, promptId).map(({ id }) => id)),
    ],
  }
}
