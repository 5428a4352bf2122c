/*
 * Turns the origins named in a start request into at most two stored relationships, each pointing
 * from an earlier session to the new one. Each is tried by itself, so one that fails to be stored
 * doesn't cost the other.
 */
import type { StartSessionRequest } from '#common/session/start-request.ts'
import type { StartingRoom } from './starting-room.ts'

/** Remembers which sessions a new one comes from. A failure doesn't keep the session from starting. */
export function recordSessionLineage(
  { db, logger }: Pick<StartingRoom, 'db' | 'logger'>,
  sessionId: string,
  { startedBySessionId, startedAs, startReason, forkedFromSessionId, forkAddedBy }: StartSessionRequest,
): void {
  const link = (from: string | undefined, relation: object, failure: string) => {
    // A start may name a session that has no record; that link is left out without a warning.
    if (!from || from === sessionId || !db.getSessionMetadata(from)) return
    try {
      const unsaid = { kind: null, reason: null, creatorId: null, sessionId: null, addedBy: 'user' }
      // The relation is spread last, so a fork replaces only kind and addedBy and keeps null for
      // the rest.
      db.sessionRelationships.insert({ ...unsaid, fromId: from, toId: sessionId, ...relation })
    } catch (err) {
      logger.warn(failure, { sessionId, err })
    }
  }
  link(
    startedBySessionId,
    {
      kind: startedAs ?? null,
      reason: startReason ?? null,
      creatorId: startedBySessionId,
      addedBy: 'agent',
      sessionId: startedBySessionId,
    },
    'could not record the session that started this one',
  )
  link(
    forkedFromSessionId,
    { kind: 'fork', addedBy: forkAddedBy ?? 'user' },
    'could not record the session this one continues',
  )
}
