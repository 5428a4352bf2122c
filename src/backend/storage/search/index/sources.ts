import type { SqliteDatabase } from '#backend/storage/sqlite.ts'
import type { TerminalConversation } from '../transcript-search.ts'
import type { FileSource, SourceStatus } from './index-reads.ts'

/** How far a session's stored log is indexed. */
export interface LogPosition {
  /** The log's name; null while it has none. */
  logId: string | null
  lastRowId: number
  lastSeq: number
  /** A hash of the rows up to the last one. It differs when they were rewritten. */
  fingerprint: string
  /** Whether the last message may still grow, so that the next read begins with it. */
  held: boolean
}

/** The position of a log of which nothing is indexed yet. */
export const startOfLogPosition: LogPosition = {
  logId: null,
  lastRowId: 0,
  lastSeq: 0,
  fingerprint: 'null:0',
  held: false,
}

export interface LogSource extends LogPosition {
  id: number
  status: SourceStatus
}

/** A row of a stored log and its number there, from 1. */
export interface LogPlace {
  rowId: number
  seq: number
}

export type FileSourcePatch = Partial<
  Pick<FileSource, 'path' | 'size' | 'mtimeMs' | 'headHash' | 'indexedTo'> & { boundAt: number; status: SourceStatus }
>

/** The sources of each session's messages, and how far each was read. */
export interface SourceStore {
  findAcpSource(sessionId: string): LogSource | undefined
  /** The place after which the next read of the log begins. */
  findResumePlace(source: LogSource): LogPlace
  /** Creates the source when the session has none. Answers its id. */
  saveAcpSource(sessionId: string, position: LogPosition & { status: SourceStatus }): number
  /** Answers the id of the conversation's source, and creates it when it is new. */
  bindFileSource(conversation: TerminalConversation, boundAt: number): number
  /** Updates a source. Members that are left out of `patch` stay as they are. */
  saveFileSource(sourceId: number, patch: FileSourcePatch): void
  /** Notes why a source, or every source of a session, could not be read. */
  failSources(of: { sourceId: number } | { sessionId: string }, message: string): void
}

const fileColumns = [
  ['path', 'path'],
  ['size', 'size'],
  ['mtimeMs', 'mtime_ms'],
  ['headHash', 'head_hash'],
  ['indexedTo', 'indexed_to'],
  ['boundAt', 'bound_at'],
  ['status', 'status'],
] as const satisfies [keyof FileSourcePatch, string][]

export function createSourceStore({ db, transaction }: SqliteDatabase): SourceStore {
  const selectLog = db.prepare<Omit<LogSource, 'held'> & { held: number }>(`
    SELECT id, log_id AS logId, last_row_id AS lastRowId, last_seq AS lastSeq, fingerprint, held, status
    FROM sources WHERE session_id = ? AND kind = 'acp'`)
  const selectLastDoc = db.prepare<LogPlace>(`
    SELECT row_id - 1 AS rowId, ordinal - 1 AS seq FROM docs
    WHERE source_id = ? AND ordinal <= ? ORDER BY ordinal DESC LIMIT 1`)
  const updateLog = db.prepare(`
    UPDATE sources SET log_id = ?, last_row_id = ?, last_seq = ?, fingerprint = ?, status = ?, held = ?, indexed_at = ?,
      error = NULL WHERE id = ?`)
  const insertLog = db.prepare(`
    INSERT INTO sources (log_id, last_row_id, last_seq, fingerprint, status, held, indexed_at, session_id, kind, bound_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, 'acp', 0)`)
  const selectFile = db.prepare<{ id: number }>(`
    SELECT id FROM sources WHERE kind = 'file' AND session_id = ? AND adapter_id = ? AND platform_session_id = ?
      AND coalesce(account_id, '') = coalesce(?, '')`)
  const insertFile = db.prepare(`
    INSERT INTO sources (session_id, adapter_id, platform_session_id, account_id, kind, bound_at)
    VALUES (?, ?, ?, ?, 'file', ?)`)
  const updateFile = db.prepare(`
    UPDATE sources SET ${fileColumns.map(([, column]) => `${column} = iif(?, ?, ${column})`).join(', ')},
      error = iif(?, NULL, error), indexed_at = ? WHERE id = ?`)
  const fail = db.prepare(`
    UPDATE sources SET status = 'error', error = ?, indexed_at = ? WHERE id IS ? OR session_id IS ?`)

  function findAcpSource(sessionId: string): LogSource | undefined {
    const source = selectLog.get(sessionId)
    return source && { ...source, held: source.held === 1 }
  }

  return {
    findAcpSource,
    findResumePlace({ id, held, lastRowId, lastSeq }) {
      if (!held) return { rowId: lastRowId, seq: lastSeq }
      return selectLastDoc.get(id, lastSeq) ?? { rowId: 0, seq: 0 }
    },
    saveAcpSource: (sessionId, { logId, lastRowId, lastSeq, fingerprint, status, held }) =>
      transaction(() => {
        const values = [logId, lastRowId, lastSeq, fingerprint, status, held ? 1 : 0, Date.now()]
        const known = findAcpSource(sessionId)
        if (!known) return insertLog.run(...values, sessionId).lastInsertRowid
        updateLog.run(...values, known.id)
        return known.id
      }),
    bindFileSource: ({ sessionId, adapterId, platformSessionId, accountId }, boundAt) =>
      transaction(() => {
        const key = [sessionId, adapterId, platformSessionId, accountId]
        return selectFile.get(...key)?.id ?? insertFile.run(...key, boundAt).lastInsertRowid
      }),
    saveFileSource(sourceId, patch) {
      const isGiven = ([member]: (typeof fileColumns)[number]) => patch[member] !== undefined
      if (!fileColumns.some(isGiven)) return
      const values = fileColumns.flatMap((column) => [isGiven(column) ? 1 : 0, patch[column[0]] ?? null])
      const clearsError = patch.status !== undefined && patch.status !== 'error'
      updateFile.run(...values, clearsError ? 1 : 0, Date.now(), sourceId)
    },
    failSources: (of, message) =>
      void fail.run(
        message,
        Date.now(),
        'sourceId' in of ? of.sourceId : null,
        'sessionId' in of ? of.sessionId : null,
      ),
  }
}
