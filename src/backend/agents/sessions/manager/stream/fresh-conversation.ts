import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { recordContextDelivery } from '#backend/agents/sessions/context/context-delivery.ts'
import type { StreamRoom } from './stream-room.ts'

/** Notes that the agent began a new conversation, in which it knows nothing of what it was told before. */
export function handleFreshConversation(room: StreamRoom, id: string, isUnwritten: boolean): void {
  const { db, events, inbox, live, logger, taskContext } = room
  if (isUnwritten) dropUnwrittenLog(room, id)
  const taskId = live.acp.get(id)?.taskId ?? db.getSessionMetadata(id)?.taskId
  recordContextDelivery({ database: db, taskContext, events, logger }, id, taskId, { freshConversation: true }).catch(
    (err: unknown) => logger.warn('could not forget what a session was told', { sessionId: id, err }),
  )
  inbox.rearm(id)
}

/**
 * Notes that the agent goes on in another conversation, which its next process resumes. The former one must not be
 * taken for somebody else's.
 */
export function handleReplacedConversation(
  room: StreamRoom,
  { id, conversationId }: AcpAgentSession,
  formerId: string,
): void {
  const { db } = room
  const row = db.getSessionMetadata(id)
  if (row) {
    db.setSessionPriorPlatformIds(id, [...row.priorPlatformIds, formerId])
    db.updateSessionMetadata(id, { resumeHandle: conversationId })
  }
  handleFreshConversation(room, id, false)
}

/** Removes a log that tells of a conversation which the agent never stored. */
function dropUnwrittenLog({ db, insights, live, logger, search }: StreamRoom, id: string): void {
  insights
    .beforeSessionsDeleted([id])
    .catch((err: unknown) => logger.warn('insights recount before clearing updates failed', { sessionId: id, err }))
  try {
    db.deleteSessionUpdates(id)
    search.logCleared(id)
  } catch (err) {
    logger.warn('failed to drop an unwritten conversation’s stored updates', { sessionId: id, err })
  }
  live.acp.get(id)?.breakDurableEpoch()
}
