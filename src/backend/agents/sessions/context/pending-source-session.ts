import type { AppDatabase } from '#backend/storage/app-database.ts'

/**
 * The session that a conversation goes on from, if the agent has yet to be told. That happens with its first prompt,
 * whenever it is sent.
 */
export function pendingSourceSession(
  db: Pick<AppDatabase, 'getSessionMetadata' | 'getSessionSourceExcerpt'>,
  id: string,
): { sessionId: string; excerpt?: string } | undefined {
  const { sourceSessionId: sessionId, hasMessages } = db.getSessionMetadata(id) ?? {}
  if (!sessionId || hasMessages) return undefined
  const excerpt = db.getSessionSourceExcerpt(id, sessionId)?.text
  // Deleted since, it is still what the person wanted to go on from.
  return excerpt || db.getSessionMetadata(sessionId) ? { sessionId, excerpt } : undefined
}
