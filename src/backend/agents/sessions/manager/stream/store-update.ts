import type { SessionUpdate } from '#common/session/updates.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { sqliteResultCode } from '#backend/storage/sqlite.ts'
import type { ManagerContext } from '../manager-context.ts'
import { later } from '../ownership.ts'

/** SQLite's codes for a database that somebody else holds just now. */
const busyCodes = new Set<number | null>([5, 6])

/**
 * Adds an update to the session's stored log; false when it isn't there. After a failure nothing more is added, so that
 * the log never has a hole, and what it holds stays.
 */
export function storeUpdate(
  context: ManagerContext,
  session: AcpAgentSession,
  update: SessionUpdate,
  at: string,
): boolean {
  if (!session.canPersistHistory) return false
  const { db, logger } = context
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
    later(context, session.id, () =>
      session.recordUpdate({
        type: 'status',
        state: session.state,
        message: 'Orvane could not store what follows. It will be missing once this session is started again.',
      }),
    )
    return false
  }
}
