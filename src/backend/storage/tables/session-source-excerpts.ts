import type { TableContext } from '../table-context.ts'

/**
 * What a session is told about the conversation from which it was started, when it can't read that conversation itself.
 */
export interface SourceExcerpt {
  text: string
  messageCount: number
  omittedCount: number
}

/** The point at which a session's conversation branched off another one. */
export interface BranchPoint {
  /** The session from which it branched off. */
  sessionId: string
  sourceLastSeq: number
  /** A hash of the source's updates up to that point, made by `transcriptPrefixFingerprint`. */
  sourcePrefixFingerprint: string
}

export interface SessionSourceExcerptStore {
  /** Stores the point. The excerpt must be stored already, because both share a row. */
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
