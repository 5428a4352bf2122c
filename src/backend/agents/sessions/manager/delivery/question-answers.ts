/*
 * Delivers a person's answer to an agent's open question or plan review. Both functions first ask
 * `findQuestion` where the request is open: it may be decided already, or belong to a chat session
 * or a terminal. A chat resolves it itself and reports by a boolean whether anything was left to
 * decide; a terminal gets it through the room's `answerRequest`.
 */
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { DeliveryRoom } from './delivery-room.ts'
import { findQuestion } from './open-question.ts'
import type { PermissionAnswer } from './permission-answers.ts'
import { raiseToImplementMode } from './plan-modes.ts'

type Decision<Method extends 'resolveElicitation' | 'resolvePlanReview'> = Parameters<AcpAgentSession[Method]>[1]

export async function answerQuestion(
  room: DeliveryRoom,
  id: string,
  requestId: string,
  decision: Decision<'resolveElicitation'>,
): Promise<PermissionAnswer> {
  const found = await findQuestion(room, id, requestId)
  if (found === 'decided') return 'already-decided'
  if ('chat' in found) return outcomeOf(found.chat.resolveElicitation(requestId, decision))
  return room.terminals.answerRequest(found.terminal, requestId, { kind: 'question', decision })
}

export async function answerPlanReview(
  room: DeliveryRoom,
  id: string,
  requestId: string,
  decision: Decision<'resolvePlanReview'>,
): Promise<PermissionAnswer> {
  const found = await findQuestion(room, id, requestId)
  if (found === 'decided') return 'already-decided'
  if ('terminal' in found) return room.terminals.answerRequest(found.terminal, requestId, { kind: 'plan', decision })
  const { chat } = found
  // This runs before the review is resolved, so the chat is in its new mode when the acceptance
  // reaches it. An accept for a review that the chat no longer holds changes no mode.
  if (decision.kind === 'accept' && chat.heldPlanReviews.has(requestId)) await raiseToImplementMode(room, chat)
  return outcomeOf(chat.resolvePlanReview(requestId, decision))
}

/** The answer to the page; when there was nothing left to decide, another window was faster. */
const outcomeOf = (isAnswered: boolean): PermissionAnswer => (isAnswered ? 'answered' : 'already-decided')
