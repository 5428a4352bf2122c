import type { SqliteConnection } from '#backend/storage/sqlite.ts'
import { createIndexMetaReads, type IndexMetaReads } from './index-meta.ts'

export type SourceStatus = 'ok' | 'pending' | 'error'

/** An agent program's own transcript of a conversation that a session held. */
export interface FileSource {
  id: number
  adapterId: string
  platformSessionId: string
  accountId: string | null
  /** Null before the first read. */
  status: SourceStatus | null
  /** Milliseconds. */
  indexedAt: number | null
  path: string | null
  size: number | null
  mtimeMs: number | null
  /** The hash of the conversation's first bytes, of at most `indexedTo`. */
  headHash: string | null
  /** The messages up to this byte offset are stored. */
  indexedTo: number | null
}

/**
 * Look-ups that are cheap enough for the caller's own thread. They never wait for the writer, and see what it has
 * committed.
 */
export interface TranscriptIndexReads extends IndexMetaReads {
  /** When all of the session was last known to be indexed; null while something of it isn't. */
  sessionIndexedAt(sessionId: string): number | null
  isTombstoned(sessionId: string): boolean
  listFileSources(sessionId: string): FileSource[]
  erroredSessionIds(): string[]
  /** Sessions whose last turn was still running when they were indexed. */
  incompleteSessionIds(kind: 'acp' | 'file'): string[]
  /** Every session of which the index holds something, without the deleted ones. */
  listSessionIds(): string[]
}

export function createTranscriptIndexReads(db: SqliteConnection): TranscriptIndexReads {
  const selectIndexedAt = db.prepare<{ sources: number; unready: number; indexedAt: number | null }>(`
    SELECT count(*) AS sources, count(*) FILTER (WHERE status IS NOT 'ok' OR indexed_at IS NULL) AS unready,
      min(indexed_at) AS indexedAt
    FROM sources WHERE session_id = ?`)
  const selectTombstone = db.prepare('SELECT 1 FROM tombstones WHERE session_id = ?')
  const selectFiles = db.prepare<FileSource>(`
    SELECT id, adapter_id AS adapterId, platform_session_id AS platformSessionId, nullif(account_id, '') AS accountId,
      status, indexed_at AS indexedAt, path, size, mtime_ms AS mtimeMs, head_hash AS headHash, indexed_to AS indexedTo
    FROM sources WHERE session_id = ? AND kind = 'file' ORDER BY bound_at, id`)
  const selectErrored = db.prepare<SessionRow>(
    `SELECT DISTINCT session_id AS sessionId FROM sources WHERE status = 'error'`,
  )
  const selectIncomplete = db.prepare<SessionRow>(`
    SELECT DISTINCT session_id AS sessionId FROM sources WHERE kind = ? AND (held = 1 OR indexed_to < size)`)
  const selectSessions = db.prepare<SessionRow>(`
    SELECT DISTINCT session_id AS sessionId FROM sources WHERE session_id NOT IN (SELECT session_id FROM tombstones)`)
  const idsOf = (rows: SessionRow[]) => rows.map(({ sessionId }) => sessionId)

  return {
    ...createIndexMetaReads(db),
    sessionIndexedAt(sessionId) {
      const { sources, unready, indexedAt } = selectIndexedAt.get(sessionId)!
      return sources === 0 || unready > 0 ? null : indexedAt
    },
    isTombstoned: (sessionId) => selectTombstone.get(sessionId) !== undefined,
    listFileSources: (sessionId) => selectFiles.all(sessionId),
    erroredSessionIds: () => idsOf(selectErrored.all()),
    incompleteSessionIds: (kind) => idsOf(selectIncomplete.all(kind)),
    listSessionIds: () => idsOf(selectSessions.all()),
  }
}

type SessionRow = { sessionId: string }
