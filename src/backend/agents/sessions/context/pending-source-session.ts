import type { AppDatabase } from '#backend/storage/app-database.ts'

/** The session that a conversation goes on from. Its agent is told with the first prompt, whenever that reaches it. */
export function pendingSourceSession(
  db: Pick<AppDatabase, 'getSessionMetadata' | 'getSessionSourceExcerpt'>,
  id: string,
): { sessionId: string; excerpt?: string } | undefined {
  const { sourceSessionId: sessionId, hasMessages } = db.getSessionMetadata(id) ?? {}
  if (!sessionId || hasMessages || !db.getSessionMetadata(sessionId)) return undefined
  return { sessionId, excerpt: db.getSessionSourceExcerpt(id, sessionId)?.text }
}
