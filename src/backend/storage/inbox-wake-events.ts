import { recordOf, parseJson, type JsonRecord } from '#common/json/read.ts'
import type { TableContext } from './table-context.ts'

export interface InboxWakeEvent {
  id: number
  sessionId: string
  /** When it first happened, as an ISO time. */
  at: string
  lastAt: string
  /** How many further occurrences were folded into this one. */
  repeats: number
  event: string
  /** Null when there is none or it cannot be read. */
  detail: JsonRecord | null
}

/** What happened when the inbox tried to wake a session: a short history for whoever looks into a missed wake. */
export interface InboxWakeEventStore {
  /** Notes an event. Never fails; false says that nothing was recorded. */
  recordInboxWakeEvent(sessionId: string, event: string, detail?: JsonRecord | null, at?: Date): boolean
  /** The session's events, newest first. @uncalled */
  listInboxWakeEvents(sessionId: string, limit?: number): InboxWakeEvent[]
}

const eventsPerSession = 50
const pruneIntervalMs = 60 * 60 * 1000
const retentionMs = 14 * 24 * 60 * 60 * 1000

type Columns = Omit<InboxWakeEvent, 'detail'> & { detail: string | null }

export function createInboxWakeEventStore({ db, transaction }: TableContext): InboxWakeEventStore {
  const selectNewest = db.prepare<Columns>(`
    SELECT id, session_id AS sessionId, at, last_at AS lastAt, repeats, event, detail
    FROM inbox_wake_events WHERE session_id = ? ORDER BY id DESC LIMIT ?`)
  const repeat = db.prepare('UPDATE inbox_wake_events SET repeats = repeats + 1, last_at = ? WHERE id = ?')
  const insert = db.prepare(
    'INSERT INTO inbox_wake_events (session_id, at, last_at, event, detail) VALUES (?, ?, ?, ?, ?)',
  )
  const keepNewest = db.prepare(`
    DELETE FROM inbox_wake_events WHERE session_id = ?1
    AND id <= (SELECT id FROM inbox_wake_events WHERE session_id = ?1 ORDER BY id DESC LIMIT 1 OFFSET ${eventsPerSession})`)
  const deleteOlder = db.prepare('DELETE FROM inbox_wake_events WHERE last_at < ?')
  let prunedAt = -Infinity

  function prune(now: number) {
    if (now - prunedAt < pruneIntervalMs) return
    prunedAt = now
    deleteOlder.run(new Date(now - retentionMs).toISOString())
  }

  return {
    recordInboxWakeEvent(sessionId, event, detail = null, at = new Date()) {
      try {
        const detailJson = detail && JSON.stringify(detail)
        const time = at.toISOString()
        transaction(() => {
          const newest = selectNewest.get(sessionId, 1)
          if (newest?.event === event && newest.detail === detailJson) {
            repeat.run(time, newest.id)
          } else {
            insert.run(sessionId, time, time, event, detailJson)
            keepNewest.run(sessionId)
          }
          prune(at.getTime())
        })
        return true
      } catch {
        return false
      }
    },
    listInboxWakeEvents: (sessionId, limit = eventsPerSession) =>
      selectNewest.all(sessionId, limit).map((row) => ({
        ...row,
        detail: row.detail === null ? null : (recordOf(parseJson(row.detail)) ?? null),
      })),
  }
}
