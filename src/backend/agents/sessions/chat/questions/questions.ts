import type { JsonRecord } from '#common/json/read.ts'
import type { PlanDecision } from '#backend/agents/adapters/members/chat.ts'
import type { ElicitationAnswers, ElicitationResponse } from '#backend/agents/sessions/content/elicitation.ts'
import { abandonPermissions } from './permissions.ts'
import type { ChatSession } from '../state.ts'

/** Puts a form of the agent to the user, and completes with the answer. */
export async function askElicitation(_session: ChatSession, _params: JsonRecord): Promise<ElicitationResponse> {
  return { action: 'decline' }
}

/** Answers every open question, so that the agent doesn't wait for one that nobody will answer. */
export function sweepPendingAttention(session: ChatSession, trigger: 'cancel-turn' | (string & {})): void {
  abandonPermissions(session, trigger)
}

/** A turn in the plan mode has ended: what the agent said last is its plan. */
export function recordPlanModeTurnProposal(_session: ChatSession, _stopReason: string): void {}

export type ElicitationDecision =
  | { kind: 'cancel' }
  | { kind: 'decline' }
  | { kind: 'answer'; answers: ElicitationAnswers }

/** False when the question is no longer open. */
export function resolveElicitation(_session: ChatSession, _requestId: string, _decision: ElicitationDecision): boolean {
  return false
}

/** False when the plan is no longer under review. */
export function resolvePlanReview(_session: ChatSession, _requestId: string, _decision: PlanDecision): boolean {
  return false
}
