import type { PlanDecision } from '#backend/agents/adapters/members/chat.ts'
import type { AttentionItem } from '#common/session/attention.ts'
import type { PermissionOption } from '#common/session/acp.ts'
import type { ElicitationResponse, ElicitationSchema } from '#backend/agents/sessions/content/elicitation.ts'
import { flushSteeringWindow } from '../queue/steering-window.ts'
import { setState } from '../state-changes.ts'
import type { ChatSession } from '../state.ts'
import { publishState } from '../stream.ts'
import { settleUndispatched } from '../turn/turn-settlement.ts'

/**
 * What all questions of an agent have in common: each stands until it is answered, whatever the agent does meanwhile.
 */

/** A tool that the agent asks to run. */
export interface OpenPermission {
  toolCallId: string
  options: readonly PermissionOption[]
  /** The tool carries out a plan that the agent has proposed. */
  isPlan: boolean
  /** Identifies what the user would allow for the rest of the session. */
  allowanceKey: string | undefined
  resolve(response: PermissionResponse): void
}

export interface PermissionResponse {
  outcome: { outcome: 'selected'; optionId: string } | { outcome: 'cancelled' }
}

export interface OpenElicitation {
  schema: ElicitationSchema
  message: string
  /** The answer in the agent's own form, when it asked through a method of its own. */
  wireResponse?: (response: ElicitationResponse) => unknown
}

export interface HeldPlanReview {
  /** The id of the tool call that holds the plan. */
  sourceId: string
  wire: (decision: PlanDecision) => unknown
  resolve: (answer: unknown) => void
}

/** Puts a question before the user. `announce` adds it to the transcript, which has it already after a restart. */
export function openQuestion(session: ChatSession, item: AttentionItem, announce: () => void): void {
  session.pendingAttention.add(item)
  if (session.orbiterRestoredReceivedAt === undefined) {
    flushSteeringWindow(session)
    session.lastReceivedAt = Date.now()
    announce()
  } else {
    session.pendingAttention.markRestored(item.requestId)
  }
  waitForUser(session)
}

/** Shows that the session waits for the user. Each question counts as news. */
function waitForUser(session: ChatSession): void {
  if (session.state === 'waiting') {
    session.lastStateChangeAt = Date.now()
    publishState(session)
  } else {
    setState(session, 'waiting')
  }
}

/**
 * Answers the agent. The answer is stored first, and what follows from it with it. `take` hands it to whoever waits for
 * it, and is false when somebody else was faster: then nothing follows.
 */
export function commitAnswer(
  session: ChatSession,
  requestId: string,
  answer: unknown,
  take: () => boolean,
  apply: () => void,
): boolean {
  let isTaken = false
  session.transport.commitDecision(requestId, answer, () => {
    isTaken = take()
    if (!isTaken) return
    session.pendingAttention.remove(requestId)
    apply()
  })
  return isTaken
}

/** Moves the session on after an answer: the agent goes on, or the turn ends that only this question kept open. */
export function settleAfterAnswer(session: ChatSession): void {
  if (session.pendingAttention.size > 0 || session.state !== 'waiting') return publishState(session)
  if (session.inFlightPrompt || session.toolCallsInFlight.size > 0) setState(session, 'running')
  else settleUndispatched(session)
}
