/*
 * Reads the raw rows of a session's log in id order and turns their JSON into updates. Fetching
 * and parsing are separate steps, so a caller can page through rows or use their stored text
 * without parsing them. Parsing also mends entries whose inner parts have an unexpected form, and
 * drops what can't be mended with a warning, so one bad row doesn't stop the rest from being read.
 */
import {
  isContentBlock,
  isToolCallContent,
  messageChunks,
  readPermissionOptions,
} from '#common/session/content-forms.ts'
import { isRecord, parseJson, type JsonRecord } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { TableContext } from '../table-context.ts'
import type { LogEntry } from './message-chunks.ts'

export interface LogRow extends LogEntry {
  /** Rises along the log. */
  rowId: number
}

/**
 * `json` is the text as stored; `parse` mends only the parsed copy, so the two may differ.
 */
export type StoredRow = { rowId: number; at: string; json: string }

export interface LogRows {
  iterate: (sessionId: string) => IterableIterator<StoredRow>
  /** The rows behind `rowId`, at most `limit`. */
  after: (sessionId: string, rowId: number, limit?: number) => StoredRow[]
  byIds: (sessionId: string, rowIds: number[]) => StoredRow[]
  /** Reads one row; null, with a warning, for a damaged one. */
  parse: (row: StoredRow) => LogRow | null
  parseAll: (rows: StoredRow[]) => LogRow[]
}

export function createLogRows({ db, warn }: Pick<TableContext, 'db' | 'warn'>): LogRows {
  const columns = 'id AS rowId, at, update_json AS json'
  const selectAfter = db.prepare<StoredRow>(
    `SELECT ${columns} FROM session_updates WHERE session_id = ? AND id > ? ORDER BY id LIMIT ?`,
  )
  // The ids are bound as one JSON array, so a single prepared statement serves lists of whatever
  // length. Rows come back in log order, not in the order of `rowIds`, and ids of another session
  // are left out.
  const selectByIds = db.prepare<StoredRow>(
    `SELECT ${columns} FROM session_updates WHERE id IN (SELECT value FROM json_each(?)) AND session_id = ? ORDER BY id`,
  )
  // SQLite takes a negative LIMIT as no limit.
  const noLimit = -1

  function parse({ rowId, at, json }: StoredRow): LogRow | null {
    const update = parseJson(json)
    if (isRecord(update) && typeof update.type === 'string' && mendEntry(update)) {
      return { rowId, at, update: update as unknown as SessionUpdate }
    }
    warn(`Session update ${rowId} cannot be read; leaving it out`)
    return null
  }

  return {
    iterate: (sessionId) => selectAfter.iterate(sessionId, 0, noLimit),
    after: (sessionId, rowId, limit = noLimit) => selectAfter.all(sessionId, rowId, limit),
    byIds: (sessionId, rowIds) => selectByIds.all(JSON.stringify(rowIds), sessionId),
    parse,
    parseAll: (rows) => rows.map(parse).filter((row) => row !== null),
  }
}

/**
 * Mends an entry of an older log, which holds updates as agents sent them, by removing what readers would fail on.
 * False when nothing is left to read.
 */
function mendEntry(entry: JsonRecord): boolean {
  const { type, update, toolCall } = entry
  if (type !== 'session_update' && type !== 'permission_request') return true
  const inner = type === 'session_update' ? update : toolCall
  if (!isRecord(inner)) return false
  if (type === 'permission_request') entry.options = readPermissionOptions(entry.options)
  // The tool call of a permission request may carry no `sessionUpdate`; it then counts as a
  // `tool_call`, so that its content and locations are mended too.
  const { sessionUpdate: kind = 'tool_call', content, locations } = inner
  if (messageChunks.has(kind) && !isContentBlock(content)) inner.content = { type: 'text', text: '' }
  if (kind !== 'tool_call' && kind !== 'tool_call_update') return true
  // Absent or null content stays as it is. A list loses only its malformed items, and anything
  // else becomes an empty list.
  if (content != null) inner.content = Array.isArray(content) ? content.filter(isToolCallContent) : []
  if (locations != null) inner.locations = Array.isArray(locations) ? locations.filter(isRecord) : []
  return true
}
