import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { TerminalRequestAnswer } from '../ports/terminal-agents.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import type { DeliveryRoom } from './delivery-room.ts'
import type { PermissionAnswer } from './permission-answers.ts'
import { raiseToImplementMode } from './plan-modes.ts'

type Decision<Method extends 'resolveElicitation' | 'resolvePlanReview'> = Parameters<AcpAgentSession[Method]>[1]

export const answerQuestion = (
  room: DeliveryRoom,
  id: string,
  requestId: string,
  decision: Decision<'resolveElicitation'>,
): PermissionAnswer =>
  answerInTerminal(room, id, requestId, { kind: 'question', decision }) ??
  outcomeOf(liveChat(room, id).resolveElicitation(requestId, decision))

export async function answerPlanReview(
  room: DeliveryRoom,
  id: string,
  requestId: string,
  decision: Decision<'resolvePlanReview'>,
): Promise<PermissionAnswer> {
  const inTerminal = answerInTerminal(room, id, requestId, { kind: 'plan', decision })
  if (inTerminal) return inTerminal
  const session = liveChat(room, id)
  if (decision.kind === 'accept' && session.heldPlanReviews.has(requestId)) await raiseToImplementMode(room, session)
  return outcomeOf(session.resolvePlanReview(requestId, decision))
}

const outcomeOf = (isAnswered: boolean): PermissionAnswer => (isAnswered ? 'answered' : 'already-decided')

function answerInTerminal(
  { live, terminals }: DeliveryRoom,
  id: string,
  requestId: string,
  answer: TerminalRequestAnswer,
) {
  const session = live.terminal.get(id)
  return session && terminals.answerRequest(session, requestId, answer)
}

function liveChat({ live }: DeliveryRoom, id: string): AcpAgentSession {
  const session = live.acp.get(id)
  if (!session) throw new SessionNotFoundError(id)
  return session
}
