import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { sqliteResultCode } from '#backend/storage/sqlite.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { later } from '../registry/ownership.ts'
import type { StreamRoom } from './stream-room.ts'

/** SQLite's codes for a database that somebody else holds just now. */
const busyCodes = new Set<number | null>([5, 6])

/**
 * Adds an update to the session's stored log; false when that fails. What the log holds always stays. After a failure
 * nothing more is added here, so that no later update stands where another one is missing.
 */
export function storeUpdate(room: StreamRoom, session: AcpAgentSession, update: SessionUpdate, at: string): boolean {
  if (!session.canPersistHistory) return false
  const { db, logger } = room
  const append = () => db.appendSessionUpdate(session.id, update, at)
  try {
    try {
      append()
    } catch (err) {
      if (!busyCodes.has(sqliteResultCode(err))) throw err
      append()
    }
    return true
  } catch (err) {
    session.disableHistoryPersistence()
    logger.warn('session-update persist failed; the stored log ends here', { sessionId: session.id, err })
    later(room, session.id, () =>
      session.recordUpdate({
        type: 'status',
        state: session.state,
        message: 'Orvane could not store all of this. Some of it may be missing once the session is started again.',
      }),
    )
    return false
  }
}
