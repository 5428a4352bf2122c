import type { TableContext } from '../table-context.ts'

/** What a session is told of the conversation that it was started from, when it cannot read that session itself. */
export interface SourceExcerpt {
  text: string
  messageCount: number
  omittedCount: number
}

/** Where a session's conversation parted from another one. */
export interface BranchPoint {
  /** The source. */
  sessionId: string
  sourceLastSeq: number
  /** Of the updates up to there, as `transcriptPrefixFingerprint` makes it. */
  sourcePrefixFingerprint: string
}

export interface SessionSourceExcerptStore {
  /** It is kept with the excerpt, which must be there. */
  setSessionBranchPoint(sessionId: string, point: BranchPoint): void
  getSessionBranchPoint(sessionId: string): BranchPoint | undefined
  setSessionSourceExcerpt(sessionId: string, sourceSessionId: string, excerpt: SourceExcerpt): void
  getSessionSourceExcerpt(sessionId: string, sourceSessionId: string): SourceExcerpt | undefined
}

export function createSessionSourceExcerptStore({ db }: TableContext): SessionSourceExcerptStore {
  const save = db.prepare(`
    INSERT INTO session_source_excerpts (session_id, source_session_id, excerpt, message_count, omitted_count)
    VALUES (?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET
    excerpt = excluded.excerpt, message_count = excluded.message_count, omitted_count = excluded.omitted_count`)
  const select = db.prepare<SourceExcerpt>(`
    SELECT excerpt AS text, message_count AS messageCount, omitted_count AS omittedCount
    FROM session_source_excerpts WHERE session_id = ? AND source_session_id = ?`)
  const savePoint = db.prepare(`
    UPDATE session_source_excerpts SET last_seq = ?, prefix_fingerprint = ? WHERE session_id = ? AND source_session_id = ?`)
  const selectPoint = db.prepare<BranchPoint>(`
    SELECT source_session_id AS sessionId, last_seq AS sourceLastSeq, prefix_fingerprint AS sourcePrefixFingerprint
    FROM session_source_excerpts WHERE session_id = ? AND last_seq IS NOT NULL`)

  return {
    setSessionBranchPoint: (id, { sessionId, sourceLastSeq, sourcePrefixFingerprint }) =>
      void savePoint.run(sourceLastSeq, sourcePrefixFingerprint, id, sessionId),
    getSessionBranchPoint: (sessionId) => selectPoint.get(sessionId),
    setSessionSourceExcerpt: (sessionId, sourceSessionId, { text, messageCount, omittedCount }) =>
      void save.run(sessionId, sourceSessionId, text, messageCount, omittedCount),
    getSessionSourceExcerpt: (sessionId, sourceSessionId) => select.get(sessionId, sourceSessionId),
  }
}
