import type { TableContext } from '../table-context.ts'

/** What a session is told of the conversation that it was started from, when it cannot read that session itself. */
export interface SourceExcerpt {
  text: string
  messageCount: number
  omittedCount: number
}

export interface SessionSourceExcerptStore {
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

  return {
    setSessionSourceExcerpt: (sessionId, sourceSessionId, { text, messageCount, omittedCount }) =>
      void save.run(sessionId, sourceSessionId, text, messageCount, omittedCount),
    getSessionSourceExcerpt: (sessionId, sourceSessionId) => select.get(sessionId, sourceSessionId),
  }
}
