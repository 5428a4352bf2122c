/*
 * Stores one descriptor per log entry in SQLite, beside the position up to which the log is
 * described and the context that the next entry depends on. Catching up starts from that position,
 * reads raw rows in batches and hands each to `describeEntry` together with the context that the
 * row before it left. Descriptors and position are written in the same transaction, so an
 * interrupted run can be resumed without a gap. Listing returns the stored descriptors and doesn't
 * read the entries.
 */
import { parseJson } from '#common/json/read.ts'
import type { TableContext } from '../table-context.ts'
import { describeEntry, startOfLog, type EntryDescriptor, type IndexContext } from './entry-index.ts'
import type { LogRows } from './log-rows.ts'

export interface IndexedRow extends EntryDescriptor {
  rowId: number
  /** Stored size of the update. */
  bytes: number
}

/** How far a log is described, and what the next entry's descriptor depends on. */
export interface IndexPosition {
  /**
   * The last row that is described; 0 stands for a log of which nothing is described yet.
   */
  rowId: number
  context: IndexContext
}

/** The descriptors of each log's entries. Entries are described some time after they were appended. */
export interface LogIndex {
  list: (sessionId: string, afterRowId: number) => IndexedRow[]
  /** Describes the entries that have no descriptor yet. False when `shouldStop` ended it early. */
  catchUp: (sessionId: string, shouldStop: () => boolean) => boolean
  position: (sessionId: string) => IndexPosition
  setPosition: (sessionId: string, position: IndexPosition) => void
  describe: (sessionId: string, rowId: number, json: string, descriptor: EntryDescriptor) => void
  resize: (sessionId: string, rowId: number, json: string) => void
  forgetRow: (sessionId: string, rowId: number) => void
  clear: (sessionId: string) => void
}

/**
 * Rows per transaction, and so also how often `shouldStop` is asked: 450 new rows are written as
 * 200, 200 and 50, and a fourth, empty read ends the loop.
 */
const batchRows = 200

export function createLogIndex({ db, transaction }: TableContext, rows: LogRows): LogIndex {
  // Describing a row again replaces its descriptor, so going over the same rows twice does no
  // harm.
  const upsert = db.prepare(`
    INSERT INTO session_update_index (session_id, row_id, bytes, cut, refs) VALUES (?, ?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET bytes = excluded.bytes, cut = excluded.cut, refs = excluded.refs`)
  const selectAfter = db.prepare<Omit<IndexedRow, 'refs'> & { refs: string }>(`
    SELECT row_id AS rowId, bytes, cut, refs FROM session_update_index
    WHERE session_id = ? AND row_id > ? ORDER BY row_id`)
  const updateBytes = db.prepare('UPDATE session_update_index SET bytes = ? WHERE session_id = ? AND row_id = ?')
  const deleteRow = db.prepare('DELETE FROM session_update_index WHERE session_id = ? AND row_id = ?')
  const deleteAll = db.prepare('DELETE FROM session_update_index WHERE session_id = ?')
  const selectPosition = db.prepare<{ rowId: number; context: string | null }>(
    'SELECT indexed_row_id AS rowId, index_context AS context FROM session_logs WHERE session_id = ?',
  )
  const upsertPosition = db.prepare(`
    INSERT INTO session_logs (session_id, indexed_row_id, index_context) VALUES (?, ?, ?)
    ON CONFLICT DO UPDATE SET indexed_row_id = excluded.indexed_row_id, index_context = excluded.index_context`)

  const index: LogIndex = {
    list: (sessionId, afterRowId) =>
      selectAfter.all(sessionId, afterRowId).map((row) => ({ ...row, refs: JSON.parse(row.refs) as string[] })),
    catchUp(sessionId, shouldStop) {
      let { rowId, context } = index.position(sessionId)
      for (;;) {
        const batch = rows.after(sessionId, rowId, batchRows)
        if (batch.length === 0) return true
        // Asked only while rows remain, so a log that is fully described gives true even when time
        // is up. What earlier batches wrote is kept.
        if (shouldStop()) return false
        transaction(() => {
          for (const row of batch) {
            const update = rows.parse(row)?.update
            // A row that can't be parsed still gets an empty descriptor and passes the context on
            // unchanged. The position can then move past it instead of meeting it again in each
            // run.
            const description = update ? describeEntry(context, update) : { cut: 0 as const, refs: [], context }
            index.describe(sessionId, row.rowId, row.json, description)
            ;({ context } = description)
            ;({ rowId } = row)
          }
          index.setPosition(sessionId, { rowId, context })
        })
      }
    },
    position(sessionId) {
      const stored = selectPosition.get(sessionId)
      // Row id and context are used together or not at all: without a readable context the log is
      // described anew from row 0.
      const context = parseJson(stored?.context ?? '') as IndexContext | undefined
      return stored && context ? { rowId: stored.rowId, context } : { rowId: 0, context: startOfLog }
    },
    setPosition: (sessionId, { rowId, context }) => void upsertPosition.run(sessionId, rowId, JSON.stringify(context)),
    // The size is counted in UTF-8 bytes, not characters: `é` counts as 2. The position is not
    // moved.
    describe: (sessionId, rowId, json, { cut, refs }) =>
      void upsert.run(sessionId, rowId, Buffer.byteLength(json), cut, JSON.stringify(refs)),
    resize: (sessionId, rowId, json) => void updateBytes.run(Buffer.byteLength(json), sessionId, rowId),
    forgetRow: (sessionId, rowId) => void deleteRow.run(sessionId, rowId),
    // Removes the descriptors only. The position in `session_logs` stays, so a later `catchUp`
    // goes on behind it unless `setPosition` moves it back.
    clear: (sessionId) => void deleteAll.run(sessionId),
  }
  return index
}
