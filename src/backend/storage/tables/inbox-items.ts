/*
 * Keeps the messages waiting for each session, with their payload as JSON text and a read time
 * that is null while they are unread. Items are inserted, listed through optional filters, marked
 * as read and finally pruned, and pruning touches read items only. Marking and counting both pass
 * their rows through `countKinds`, so the numbers reported for newly read items can be subtracted
 * from the unread counts.
 */
import { parseJson } from '#common/json/read.ts'
import type { TableContext } from '../table-context.ts'

/** Whether an item wakes its session. 0: no; 1: yes; 2: it would, but its sender may not wake the session now. */
export type InboxWakeClass = 0 | 1 | 2

export interface NewInboxItem {
  sessionId: string
  kind: string
  /** The sender; null for the system. */
  fromSessionId: string | null
  fromTaskId: string | null
  payload: unknown
  createdAt: string
  wake: InboxWakeClass
}

export interface InboxItem extends NewInboxItem {
  /** Rises with every item. */
  id: number
  readAt: string | null
}

export interface InboxItemFilter {
  read?: boolean
  fromSessionId?: string
  kinds?: string[]
  limit?: number
}

export interface InboxCounts {
  unread: number
  approvals: number
  /**
   * How many items come from another session or the system, without outcomes of approvals and state changes of
   * children.
   */
  news: number
}

export interface InboxItemStore {
  insertInboxItem(item: NewInboxItem): InboxItem
  /** The items of a session, the oldest first. */
  listInboxItems(sessionId: string, filter?: InboxItemFilter): InboxItem[]
  /** Marks items as read, and counts those that were unread. */
  markInboxItemsRead(sessionId: string, ids: number[], at: string): { flipped: number; approvals: number; news: number }
  /** Deletes all read items of a session but the newest `keep`. */
  pruneReadInboxItems(sessionId: string, keep: number): void
  maxUnreadInboxItemId(sessionId: string): number | undefined
  /** The counts for every session that has unread items. */
  countUnreadInboxItems(): Map<string, InboxCounts>
}

type Columns = Omit<InboxItem, 'payload'> & { payload: string }

const selection = `id, session_id AS sessionId, kind, from_session_id AS fromSessionId, from_task_id AS fromTaskId,
  payload, created_at AS createdAt, wake, read_at AS readAt`

export function createInboxItemStore({ db }: TableContext): InboxItemStore {
  const insert = db.prepare(`
    INSERT INTO inbox_items (session_id, kind, from_session_id, from_task_id, payload, created_at, wake)
    VALUES (?, ?, ?, ?, ?, ?, ?)`)
  // A null parameter switches its condition off, so one statement serves every combination of
  // filters. The kinds travel as one JSON array: an empty list matches nothing, while an absent
  // one matches everything. A limit of -1 means no limit in SQLite.
  const select = db.prepare<Columns>(`
    SELECT ${selection} FROM inbox_items WHERE session_id = :sessionId
    AND (:read IS NULL OR (read_at IS NOT NULL) = :read)
    AND (:fromSessionId IS NULL OR from_session_id = :fromSessionId)
    AND (:kinds IS NULL OR kind IN (SELECT value FROM json_each(:kinds)))
    ORDER BY id LIMIT :limit`)
  // The test for unread items preserves the first read time and makes RETURNING yield only those
  // that change now. Ids that belong to another session are ignored.
  const markRead = db.prepare<{ kind: string }>(`
    UPDATE inbox_items SET read_at = ?
    WHERE session_id = ? AND read_at IS NULL AND id IN (SELECT value FROM json_each(?)) RETURNING kind`)
  // "Newest" goes by the time of reading, then by id. With `keep` 2 and items 5 read at 10:00 and
  // 3 and 4 both at 11:00, items 4 and 3 stay and 5 is deleted, although its id is the highest.
  const prune = db.prepare(`
    DELETE FROM inbox_items WHERE session_id = ?1 AND read_at IS NOT NULL AND id NOT IN (
      SELECT id FROM inbox_items WHERE session_id = ?1 AND read_at IS NOT NULL ORDER BY read_at DESC, id DESC LIMIT ?2)`)
  const selectMaxUnread = db.prepare<{ id: number | null }>(
    'SELECT max(id) AS id FROM inbox_items WHERE session_id = ? AND read_at IS NULL',
  )
  const selectUnreadKinds = db.prepare<{ sessionId: string; kind: string }>(
    'SELECT session_id AS sessionId, kind FROM inbox_items WHERE read_at IS NULL',
  )

  return {
    insertInboxItem(item) {
      const { sessionId, kind, fromSessionId, fromTaskId, payload, createdAt, wake } = item
      // `JSON.stringify(undefined)` gives no text at all, so a missing payload is stored as JSON
      // null.
      const json = JSON.stringify(payload ?? null)
      const id = insert.run(sessionId, kind, fromSessionId, fromTaskId, json, createdAt, wake).lastInsertRowid
      // Carries the payload as it was passed in. Read from the table later, an undefined payload
      // comes back as null.
      return { ...item, id, readAt: null }
    },
    listInboxItems: (sessionId, { read, fromSessionId, kinds, limit } = {}) =>
      select
        .all({
          sessionId,
          read: read === undefined ? null : Number(read),
          fromSessionId: fromSessionId ?? null,
          kinds: kinds ? JSON.stringify(kinds) : null,
          limit: limit ?? -1,
        })
        .map((row) => ({ ...row, payload: parseJson(row.payload) })),
    markInboxItemsRead(sessionId, ids, at) {
      // The rows here are those that have just been marked, so their total, which `countKinds`
      // calls unread, is the number flipped.
      const { unread: flipped, ...counts } = countKinds(markRead.all(at, sessionId, JSON.stringify(ids)))
      return { flipped, ...counts }
    },
    pruneReadInboxItems: (sessionId, keep) => void prune.run(sessionId, keep),
    // `max` over no rows still yields one row, holding null; this turns it into undefined.
    maxUnreadInboxItemId: (sessionId) => selectMaxUnread.get(sessionId)?.id ?? undefined,
    countUnreadInboxItems() {
      // Groups are built from unread rows alone, so a session that is absent from the map has
      // none.
      const bySession = Map.groupBy(selectUnreadKinds.all(), ({ sessionId }) => sessionId)
      return new Map([...bySession].map(([sessionId, items]) => [sessionId, countKinds(items)]))
    },
  }
}

/**
 * News is whatever is neither 'approval' nor 'state'. For the kinds approval, state, x and x this
 * gives 4 unread, 1 approval and 2 news. A new kind counts as news unless it is subtracted here.
 */
function countKinds(items: { kind: string }[]): InboxCounts {
  const approvals = items.filter(({ kind }) => kind === 'approval').length
  const states = items.filter(({ kind }) => kind === 'state').length
  return { unread: items.length, approvals, news: items.length - approvals - states }
}
