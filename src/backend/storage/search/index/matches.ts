import type { MessageRole } from '#common/transcript-search/records.ts'
import type { SqliteConnection } from '#backend/storage/sqlite.ts'

/** A message that a query found, with its place. */
export interface MatchedDoc {
  docId: number
  sessionId: string
  sourceId: number
  role: MessageRole
  ordinal: number
  /** The message's row in a stored log; null for a message of a transcript file. */
  rowId: number | null
  /** The name that the stored log had when it was read. */
  logId: string | null
  at: number | null
}

export interface MatchedSnippet extends MatchedDoc {
  /** The text around the match. Each match stands between U+0001 and U+0002. */
  snippet: string
}

/** The full-text queries. `fts` is an expression of FTS5, never a text that somebody typed. */
export interface TranscriptMatches {
  /** Finds messages, the best ones first. */
  matchDocs(fts: string, options: { sessionIds: string[] | null; limit: number; skipTombstoned: boolean }): MatchedDoc[]
  /** Counts the matching messages of each session. `sessionIds` null searches every session. */
  matchSessions(fts: string, sessionIds: string[] | null): Map<string, number>
  /** Finds the best messages of each session. */
  bestMatchesPerSession(fts: string, sessionIds: string[], perSession: number): MatchedSnippet[]
}

type SessionCount = { sessionId: string; matches: number }

const placeColumns = `docs.id AS docId, docs.session_id AS sessionId, docs.source_id AS sourceId, docs.role, docs.ordinal,
  docs.row_id AS rowId, sources.log_id AS logId, docs.at`
/**
 * Joins matches with their sessions through an index that holds nothing but these. The messages themselves lie far
 * apart in the file, and would be slow to read.
 */
const matchesWithSessions = 'docs_fts CROSS JOIN docs INDEXED BY docs_with_sessions ON docs.id = docs_fts.rowid'
const notTombstoned = 'session_id NOT IN (SELECT session_id FROM tombstones)'

export function createTranscriptMatches(db: SqliteConnection): TranscriptMatches {
  // The place is read for what is answered alone, not for everything that matches.
  const selectDocs = db.prepare<MatchedDoc>(`
    WITH best AS MATERIALIZED (
      SELECT docs.id, rank AS score FROM ${matchesWithSessions}
      WHERE docs_fts MATCH :fts
        AND (:sessionIds IS NULL OR session_id IN (SELECT value FROM json_each(:sessionIds)))
        AND (NOT :skipTombstoned OR ${notTombstoned})
      ORDER BY rank LIMIT :limit
    )
    SELECT ${placeColumns} FROM best JOIN docs USING (id) LEFT JOIN sources ON sources.id = docs.source_id
    ORDER BY score, docs.id`)
  const countAll = db.prepare<SessionCount>(`
    SELECT session_id AS sessionId, count(*) AS matches FROM ${matchesWithSessions}
    WHERE docs_fts MATCH ? GROUP BY session_id HAVING ${notTombstoned}`)
  // The plus sign keeps the planner from walking all matches by their row ids: the listed sessions are fewer.
  const countListed = db.prepare<SessionCount>(`
    SELECT session_id AS sessionId, count(*) AS matches FROM docs
    WHERE session_id IN (SELECT value FROM json_each(?)) AND ${notTombstoned}
      AND +id IN (SELECT rowid FROM docs_fts WHERE docs_fts MATCH ?)
    GROUP BY session_id`)
  const selectBest = db.prepare<MatchedDoc>(`
    WITH ranked AS (
      SELECT docs.id, session_id, row_number() OVER (PARTITION BY session_id ORDER BY rank, docs.id) AS place
      FROM ${matchesWithSessions}
      WHERE docs_fts MATCH ? AND session_id IN (SELECT value FROM json_each(?)) AND ${notTombstoned}
    ), best AS MATERIALIZED (SELECT id, place FROM ranked WHERE place <= ?)
    SELECT ${placeColumns} FROM best JOIN docs USING (id) LEFT JOIN sources ON sources.id = docs.source_id
    ORDER BY docs.session_id, place`)
  // The plus sign again: looking every row id up by itself walks long lists of matches each time.
  const selectSnippets = db.prepare<{ docId: number; snippet: string }>(`
    SELECT rowid AS docId, snippet(docs_fts, 0, char(1), char(2), '…', 64) AS snippet FROM docs_fts
    WHERE docs_fts MATCH ? AND +rowid IN (SELECT value FROM json_each(?))`)

  const toMap = (rows: SessionCount[]) => new Map(rows.map(({ sessionId, matches }) => [sessionId, matches]))

  const countMatchesInSessions = (fts: string, sessionIds: string[]) =>
    sessionIds.length === 0 ? new Map<string, number>() : toMap(countListed.all(JSON.stringify(sessionIds), fts))

  function snippetsForDocs(fts: string, docIds: number[]): Map<number, string> {
    if (docIds.length === 0) return new Map()
    return new Map(selectSnippets.all(fts, JSON.stringify(docIds)).map(({ docId, snippet }) => [docId, snippet]))
  }

  return {
    matchDocs: (fts, { sessionIds, limit, skipTombstoned }) =>
      selectDocs.all({
        fts,
        sessionIds: sessionIds && JSON.stringify(sessionIds),
        limit,
        skipTombstoned: skipTombstoned ? 1 : 0,
      }),
    matchSessions: (fts, sessionIds) =>
      sessionIds ? countMatchesInSessions(fts, sessionIds) : toMap(countAll.all(fts)),
    bestMatchesPerSession(fts, sessionIds, perSession) {
      if (sessionIds.length === 0 || perSession <= 0) return []
      const best = selectBest.all(fts, JSON.stringify(sessionIds), perSession)
      const snippets = snippetsForDocs(
        fts,
        best.map(({ docId }) => docId),
      )
      return best.map((match) => ({ ...match, snippet: snippets.get(match.docId) ?? '' }))
    },
  }
}
