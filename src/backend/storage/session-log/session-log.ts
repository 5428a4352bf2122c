import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isRecord, parseJson } from '#common/json/read.ts'
import { slimClaudeToolResponse } from '#common/agents/claude-tool-response.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { TableContext } from '../table-context.ts'
import { createLogCompaction } from './compaction.ts'
import { createLogIndex, type IndexedRow } from './log-index.ts'
import { createLogRows, type LogRow, type StoredRow } from './log-rows.ts'
import type { LogEntry } from './message-chunks.ts'
import { storedForm } from './stored-form.ts'

/** A log that kept the same name while all of it was read. */
export interface NamedLog {
  logId: string
  rows: LogEntry[]
  lastRowId: number
}

export interface NamedLogReadOptions {
  /** The longest time that the read may block the event loop at once. */
  sliceMs?: number
  /** A clock in milliseconds. */
  now?: () => number
  pageRows?: number
}

/**
 * The update log of every session. A log can have a name, its log id, which lasts until rows are rewritten or deleted:
 * whoever kept the id can tell whether what they read is still the log.
 */
export interface SessionLogStore {
  /** Adds an entry, within the transaction that the caller has open. `at` is an ISO time. */
  appendSessionUpdate: (sessionId: string, update: SessionUpdate, at: string) => void
  hasSessionUpdates(sessionId: string): boolean
  getSessionUpdates(sessionId: string): LogEntry[]
  /**
   * Reads the whole log, with the length of its stored texts. Large diffs of older entries are trimmed on the way, also
   * in the store.
   * @uncalled
   */
  readSessionUpdateLog(sessionId: string): { entries: LogEntry[]; textLength: number }
  getSessionUpdatesAfterRowId(sessionId: string, rowId: number): LogRow[]
  getSessionUpdatesByRowIds(sessionId: string, rowIds: number[]): LogRow[]
  findLastSessionUpdate(sessionId: string, isWanted: (update: SessionUpdate) => boolean): LogEntry | undefined
  /** How full the agent's context was, if one of the latest entries says so. */
  getLastSessionUsage(sessionId: string): UsageUpdate | null
  /** Deletes a session's log. Deleting the session does that, too. */
  deleteSessionUpdates(sessionId: string): void

  getSessionUpdateLogId(sessionId: string): string | null
  /**
   * Gives the log, which was just read as `entries`, a name unless it has one. Joins its streamed text unless told not
   * to.
   */
  ensureSessionUpdateLogId(
    sessionId: string,
    entries: LogEntry[],
    options?: { compact?: boolean },
  ): { logId: string; rows: LogEntry[] }
  /** Reads a long log in slices. Null when it has no name, or was replaced meanwhile. */
  readNamedSessionUpdateLog(sessionId: string, options?: NamedLogReadOptions): Promise<NamedLog | null>

  /** Describes the entries that have no descriptor yet. False when `shouldStop` ended it early. */
  indexSessionUpdates(sessionId: string, shouldStop?: () => boolean): boolean
  /** The descriptors of the entries after a row, as far as the log is indexed. */
  getSessionUpdateIndex(sessionId: string, afterRowId?: number): IndexedRow[]
}

type UsageUpdate = Extract<AcpSessionUpdate, { sessionUpdate: 'usage_update' }>

const defaultPageRows = 500
const defaultSliceMs = 10

interface RewrittenRow {
  rowId: number
  json: string
  bytesRead: number
}

export function createSessionLogStore(context: TableContext): SessionLogStore {
  const { db, transaction, warn } = context
  const rows = createLogRows(context)
  const index = createLogIndex(context, rows)
  const compact = createLogCompaction(context, index)

  const insert = db.prepare('INSERT INTO session_updates (session_id, at, update_json) VALUES (?, ?, ?)')
  const selectFirst = db.prepare('SELECT 1 FROM session_updates WHERE session_id = ? LIMIT 1')
  const selectBackwards = db.prepare<StoredRow>(
    'SELECT id AS rowId, at, update_json AS json FROM session_updates WHERE session_id = ? ORDER BY id DESC',
  )
  // Agents tell it at the end of each turn. Large rows are passed over unread.
  const selectLastUsage = db.prepare<{ json: string }>(`
    SELECT update_json AS json FROM session_updates
    WHERE id IN (SELECT id FROM session_updates WHERE session_id = ? ORDER BY id DESC LIMIT 20)
      AND octet_length(update_json) < 2000 AND update_json LIKE '%"sessionUpdate":"usage_update"%'
    ORDER BY id DESC LIMIT 1`)
  const rewriteUnchanged = db.prepare(`
    UPDATE session_updates SET update_json = ? WHERE id = ? AND session_id = ? AND octet_length(update_json) = ?`)
  const deleteUpdates = db.prepare('DELETE FROM session_updates WHERE session_id = ?')
  const selectLogId = db.prepare<{ logId: string | null }>(
    'SELECT log_id AS logId FROM session_logs WHERE session_id = ?',
  )
  const nameLog = db.prepare(
    'INSERT INTO session_logs (session_id, log_id) VALUES (?, ?) ON CONFLICT DO UPDATE SET log_id = excluded.log_id',
  )
  const deleteLog = db.prepare('DELETE FROM session_logs WHERE session_id = ?')

  const getLogId = (sessionId: string) => selectLogId.get(sessionId)?.logId ?? null

  function readSessionUpdateLog(sessionId: string) {
    const entries: LogEntry[] = []
    const rewritten: RewrittenRow[] = []
    let textLength = 0
    for (const row of rows.iterate(sessionId)) {
      const parsed = rows.parse(row)
      if (!parsed) continue
      let { update } = parsed
      let { json } = row
      const shaped = storedForm(update)
      if (shaped !== update) {
        update = slimClaudeToolResponse(shaped)
        json = JSON.stringify(update)
        rewritten.push({ rowId: row.rowId, json, bytesRead: Buffer.byteLength(row.json) })
      }
      entries.push({ update, at: row.at })
      textLength += json.length
    }
    if (rewritten.length > 0) writeBack(sessionId, rewritten)
    return { entries, textLength }
  }

  function writeBack(sessionId: string, rewritten: RewrittenRow[]) {
    try {
      transaction(() => {
        for (const { rowId, json, bytesRead } of rewritten) {
          const { changes } = rewriteUnchanged.run(json, rowId, sessionId, bytesRead)
          if (changes > 0) index.resize(sessionId, rowId, json)
        }
      })
    } catch (err) {
      // The reader has what it asked for; the next read tries again to save the space.
      warn(`Large session updates were not cut down in the store: ${String(err)}`)
    }
  }

  return {
    appendSessionUpdate: (sessionId, update, at) => void insert.run(sessionId, at, JSON.stringify(update)),
    hasSessionUpdates: (sessionId) => selectFirst.get(sessionId) !== undefined,
    getSessionUpdates: (sessionId) => readSessionUpdateLog(sessionId).entries,
    readSessionUpdateLog,
    getSessionUpdatesAfterRowId: (sessionId, rowId) => rows.parseAll(rows.after(sessionId, rowId)),
    getSessionUpdatesByRowIds: (sessionId, rowIds) => rows.parseAll(rows.byIds(sessionId, rowIds)),
    findLastSessionUpdate(sessionId, isWanted) {
      for (const row of selectBackwards.iterate(sessionId)) {
        const entry = rows.parse(row)
        if (entry && isWanted(entry.update)) return entry
      }
      return undefined
    },
    getLastSessionUsage(sessionId) {
      const entry = parseJson(selectLastUsage.get(sessionId)?.json ?? '')
      const update = isRecord(entry) ? entry.update : undefined
      return isRecord(update) && update.sessionUpdate === 'usage_update' ? (update as unknown as UsageUpdate) : null
    },
    deleteSessionUpdates(sessionId) {
      transaction(() => {
        deleteUpdates.run(sessionId)
        deleteLog.run(sessionId)
        index.clear(sessionId)
      })
    },

    getSessionUpdateLogId: getLogId,
    ensureSessionUpdateLogId(sessionId, entries, { compact: compacting = true } = {}) {
      return transaction(() => {
        const kept = compacting ? compact(sessionId, entries) : entries
        const named = getLogId(sessionId)
        if (named && kept === entries) return { logId: named, rows: kept }
        const logId = randomUUID()
        nameLog.run(sessionId, logId)
        return { logId, rows: kept }
      })
    },
    async readNamedSessionUpdateLog(sessionId, options = {}) {
      const { sliceMs = defaultSliceMs, now = () => performance.now(), pageRows = defaultPageRows } = options
      const logId = getLogId(sessionId)
      if (!logId) return null
      const read: LogEntry[] = []
      let lastRowId = 0
      let sliceEnd = now() + sliceMs
      for (;;) {
        const page = rows.after(sessionId, lastRowId, pageRows)
        for (const { update, at } of rows.parseAll(page)) read.push({ update, at })
        lastRowId = page.at(-1)?.rowId ?? lastRowId
        if (page.length < pageRows) return { logId, rows: read, lastRowId }
        if (now() < sliceEnd) continue
        await nextTurn()
        if (!db.isOpen || getLogId(sessionId) !== logId) return null
        sliceEnd = now() + sliceMs
      }
    },

    indexSessionUpdates: (sessionId, shouldStop = () => false) => index.catchUp(sessionId, shouldStop),
    getSessionUpdateIndex: (sessionId, afterRowId = 0) => index.list(sessionId, afterRowId),
  }
}
