import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SessionUpdate } from '#common/session/updates.ts'
import { describeEntry, startOfLog } from '#backend/storage/session-log/entry-index.ts'
import { createLogRows } from '#backend/storage/session-log/log-rows.ts'
import type { SqliteConnection } from '#backend/storage/sqlite.ts'
import type { TranscriptDoc } from '../index/source-docs.ts'
import type { LogPlace, LogPosition } from '../index/sources.ts'
import { classifyConversationUpdate, createMessageBuilder, type ConversationPart } from './message-builder.ts'

export type LogReadOutcome =
  | { kind: 'read'; position: LogPosition }
  /** The log was changed before the position, so it must be read from its beginning. */
  | { kind: 'changed' }
  | { kind: 'abandoned' }

export interface StoredLog {
  sessionId: string
  /** Milliseconds. */
  activeAt: number
  logId: string | null
  /** The id of the log's last row; 0 for an empty log. */
  lastRowId: number
}

/** Reads chat sessions' update logs for the index, on a connection of its own to the application database. */
export interface SessionLogReader {
  /** Reads the messages behind a position. */
  read(
    sessionId: string,
    after: LogPlace,
    shouldStop: () => boolean,
  ): Promise<{ outcome: LogReadOutcome; docs: TranscriptDoc[] }>
  /** Whether the log up to this position is still what was read. */
  continues(sessionId: string, position: LogPosition): boolean
  findLogId(sessionId: string): string | null
  /** The logs of these chat sessions, or of all; with `after`, only those that have rows behind that one. */
  list(sessionIds: string[] | null, after?: number): StoredLog[]
  /** The id of the last row of all logs. */
  lastRowId(): number
}

/** How many rows are read at once, so that no statement holds the database for long. */
const pageRows = 500

export function createSessionLogReader(db: SqliteConnection, warn: (message: string) => void): SessionLogReader {
  const rows = createLogRows({ db, warn })
  const selectState = db.prepare<{ firstRowId: number | null; rows: number; logId: string | null }>(`
    SELECT min(id) AS firstRowId, count(*) AS rows, (SELECT log_id FROM session_logs WHERE session_id = ?1) AS logId
    FROM session_updates WHERE session_id = ?1 AND id <= ?2`)
  interface LogRow {
    sessionId: string
    activeAt: string
    logId: string | null
    lastRowId: number | null
  }
  const listed = `
    SELECT session_metadata.id AS sessionId, last_active_at AS activeAt, log_id AS logId,
      (SELECT max(id) FROM session_updates WHERE session_id = session_metadata.id) AS lastRowId
    FROM session_metadata LEFT JOIN session_logs ON session_logs.session_id = session_metadata.id
    WHERE strategy IS NOT 'terminal'`
  const selectAllLogs = db.prepare<LogRow>(listed)
  // `+` keeps SQLite from going through the rows of all sessions in their order.
  const selectLater = db.prepare<{ id: string }>('SELECT DISTINCT +session_id AS id FROM session_updates WHERE id > ?')
  const selectLast = db.prepare<{ id: number | null }>('SELECT max(id) AS id FROM session_updates')
  const selectLogs = db.prepare<LogRow>(`${listed} AND session_metadata.id IN (SELECT value FROM json_each(?))`)

  function stateUpTo(sessionId: string, rowId: number) {
    const { firstRowId, rows: count, logId } = selectState.get(sessionId, rowId)!
    return { count, logId, fingerprint: `${firstRowId}:${count}` }
  }

  return {
    async read(sessionId, after, shouldStop) {
      const builder = createMessageBuilder()
      const classify = createLogClassifier()
      const docs: TranscriptDoc[] = []
      const rowIds: number[] = []
      let last = after
      for (;;) {
        const page = rows.after(sessionId, last.rowId, pageRows)
        for (const row of page) {
          last = { rowId: row.rowId, seq: last.seq + 1 }
          rowIds.push(row.rowId)
          const parsed = rows.parse(row)
          const place = { start: last.seq, at: Date.parse(row.at) || null }
          for (const part of parsed ? classify(parsed.update) : []) builder.add(part, place)
        }
        if (page.length < pageRows) break
        await nextTurn()
        if (shouldStop()) return { outcome: { kind: 'abandoned' }, docs: [] }
      }
      const held = builder.finish()
      for (const { offset, ...message } of builder.take()) {
        docs.push({ ...message, ordinal: offset, rowId: rowIds[offset - after.seq - 1]! })
      }
      const { count, logId, fingerprint } = stateUpTo(sessionId, last.rowId)
      if (count !== last.seq) return { outcome: { kind: 'changed' }, docs: [] }
      const position = { logId, lastRowId: last.rowId, lastSeq: last.seq, fingerprint, held }
      return { outcome: { kind: 'read', position }, docs }
    },
    continues: (sessionId, position) => stateUpTo(sessionId, position.lastRowId).fingerprint === position.fingerprint,
    findLogId: (sessionId) => stateUpTo(sessionId, 0).logId,
    list(sessionIds, after = 0) {
      const wanted = sessionIds ?? (after > 0 ? selectLater.all(after).map(({ id }) => id) : null)
      const found = wanted ? selectLogs.all(JSON.stringify(wanted)) : selectAllLogs.all()
      return found.map(({ activeAt, lastRowId, ...log }) => ({
        ...log,
        lastRowId: lastRowId ?? 0,
        activeAt: Date.parse(activeAt) || 0,
      }))
    },
    lastRowId: () => selectLast.get()!.id ?? 0,
  }
}

/**
 * Tells which updates of a log belong to messages. Unlike a transcript file, a log also holds prompts as the person
 * sent them, which the agent may repeat, and notes in the middle of a message that goes on.
 */
function createLogClassifier(): (update: SessionUpdate) => ConversationPart[] {
  let context = startOfLog
  return (update) => {
    const before = context
    context = describeEntry(before, update).context
    if (update.type === 'user_prompt') return [{ kind: 'end' }, { kind: 'text', role: 'user', text: update.text }]
    const part = classifyConversationUpdate(update)
    if (part.kind === 'text') return part.role === 'user' && before.echo ? [] : [part]
    const goesOn = before.main !== null && context.main === before.main
    return goesOn || part.kind === 'skip' ? [] : [part]
  }
}
