import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { SentPrompt } from '#backend/agents/sessions/chat/queue/prompt-dispatch.ts'
import { recordContextDelivery, type ContextDelivery } from '#backend/agents/sessions/context/context-delivery.ts'
import type { OutgoingPrompt } from './outgoing-prompt.ts'
import { promptContextOf } from './prompt-context.ts'
import type { PromptsRoom } from './prompts-room.ts'

/**
 * Puts a prompt into the queue of a live chat, with all that its agent is to be told beside it. One that the session has
 * already is not taken again: a page that got no answer sends its prompt once more.
 */
export function handToChat(room: PromptsRoom, session: AcpAgentSession, prompt: OutgoingPrompt): SentPrompt {
  const { limits, stream, unseen } = room
  const { text, attachments, promptId, inboxOnly, acknowledge } = prompt
  if (promptId && hasPrompt(session, promptId)) {
    const parked = session.pendingPrompts.some((entry) => entry.promptId === promptId)
    return { promptId, parked, delivery: Promise.resolve({ dispatched: !parked }) }
  }
  const { origin, afterTurn, limitContinue, limitResent, limitResends, turnRetry } = prompt
  const sent = session.sendPrompt(text, {
    ...promptContextOf(room, session.id, text),
    ...(promptId && { promptId }),
    attachments,
    origin,
    afterTurn,
    limitContinue,
    limitResent,
    limitResends,
    turnRetry,
    // What was cut off comes before what was written since.
    isNext: limitContinue ?? limitResent,
    ...(inboxOnly && { inboxWake: true }),
  })
  limits.noteAcceptedSend(session.id, prompt)
  if (acknowledge && unseen.delete(session.id)) stream.publishSession(session.id)
  return sent
}

/** Whether the session has the prompt: it was sent, or is still to be. One that was taken back may come again. */
export function hasPrompt(session: AcpAgentSession, promptId: string): boolean {
  const isThis = (entry: { promptId: string } | undefined) => entry?.promptId === promptId
  if (session.pendingPrompts.some(isThis) || isThis(session.inFlightPrompt?.entry)) return true
  const last = session.updates
    .snapshot()
    .log.findLast(({ update }) => 'promptId' in update && update.promptId === promptId)?.update
  return last?.type === 'user_prompt' || (last?.type === 'prompt_dropped' && last.reason === 'delivered')
}

/** Remembers what the agent knows from here on. */
export function noteContextDelivered(room: PromptsRoom, id: string, delivered: ContextDelivery): void {
  const { db, events, logger, taskContext } = room
  // The prompt is on its way already, and no failure here may stop it.
  Promise.try(() => {
    const taskId = db.getSessionMetadata(id)?.taskId
    return recordContextDelivery({ database: db, taskContext, events, logger }, id, taskId, delivered)
  }).catch((err: unknown) => logger.warn('could not record what a session was told', { sessionId: id, err }))
}
