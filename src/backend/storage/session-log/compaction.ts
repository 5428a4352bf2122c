/*
 * Shortens a stored session log by joining runs of streamed text into single rows, and keeps the
 * log's index in step. Entries are joined in memory first; the database is touched only if that
 * made the list shorter. Rows and entries are matched purely by position, so the list passed in
 * must be the session's complete log in the order of its ids.
 */
import type { TableContext } from '../table-context.ts'
import { describeEntry, startOfLog } from './entry-index.ts'
import type { LogIndex } from './log-index.ts'
import { createMessageChunkCoalescer, type LogEntry } from './message-chunks.ts'

interface JoinedEntry {
  entry: LogEntry
  /** How many stored rows the entry replaces. */
  covered: number
}

/** Joins runs of streamed text in a log that was just read. Answers the same list when it changed nothing. */
export type CompactLog = (sessionId: string, entries: LogEntry[]) => LogEntry[]

/**
 * Creates the compaction of logs. It runs inside the caller's transaction, and a failure undoes only its own changes.
 */
export function createLogCompaction({ db }: TableContext, index: LogIndex): CompactLog {
  const selectIds = db.prepare<{ id: number }>('SELECT id FROM session_updates WHERE session_id = ? ORDER BY id')
  const rewrite = db.prepare('UPDATE session_updates SET update_json = ? WHERE id = ?')
  const deleteRow = db.prepare('DELETE FROM session_updates WHERE id = ?')

  function store(sessionId: string, joined: JoinedEntry[], rowIds: number[]) {
    const indexed = index.position(sessionId)
    // Each description depends on the entries before it, so the context is built up from the start
    // of the log, even through rows that stay as they are.
    let context = startOfLog
    let cursor = 0
    for (const { entry, covered } of joined) {
      // With ids 10 to 13 and entries that cover 3 and 1 rows, the first entry keeps 10 and drops
      // 11 and 12, and the second gets 13. Too few ids for an entry make the whole compaction
      // fail.
      const [first, ...others] = rowIds.slice(cursor, cursor + covered)
      if (first === undefined || others.length !== covered - 1) {
        throw new Error('session update log changed during compaction')
      }
      cursor += covered
      const description = describeEntry(context, entry.update)
      context = description.context
      // The row is unchanged and already indexed. This comes after the context was moved on,
      // because later entries need it.
      if (covered === 1 && first <= indexed.rowId) continue

      const json = JSON.stringify(entry.update)
      // The joined text goes into the first row of its run, which keeps the entry's place in the
      // order of ids.
      if (covered > 1) rewrite.run(json, first)
      index.describe(sessionId, first, json, description)
      for (const rowId of others) {
        deleteRow.run(rowId)
        index.forgetRow(sessionId, rowId)
      }
    }
    // The last id may belong to a row just deleted. The position still holds, since everything up
    // to it has been described.
    index.setPosition(sessionId, { rowId: rowIds.at(-1) ?? 0, context })
  }

  return (sessionId, entries) => {
    const joined = joinChunks(entries)
    if (joined.length === entries.length) return entries
    const rowIds = selectIds.all(sessionId).map(({ id }) => id)
    // With differing counts, positions no longer match, so the log is left as it was.
    if (rowIds.length !== entries.length) return entries

    db.exec('SAVEPOINT compact_session_updates')
    try {
      store(sessionId, joined, rowIds)
    } catch (err) {
      // SQLite can end the whole transaction on some errors. The savepoint is then gone, and
      // rolling back to it would throw and hide the first error. Rolling back alone keeps the
      // savepoint open, hence the release.
      if (db.isTransaction) db.exec('ROLLBACK TO compact_session_updates; RELEASE compact_session_updates')
      throw err
    }
    db.exec('RELEASE compact_session_updates')
    return joined.map(({ entry }) => entry)
  }
}

function joinChunks(entries: LogEntry[]): JoinedEntry[] {
  const joined: JoinedEntry[] = []
  const coalescer = createMessageChunkCoalescer((entry, covered) => joined.push({ entry, covered }))
  for (const entry of entries) coalescer.push(entry)
  // Gives out the run still being gathered when the entries end.
  coalescer.flush()
  return joined
}
