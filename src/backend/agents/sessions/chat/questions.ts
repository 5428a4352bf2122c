import type { JsonRecord } from '#common/json/read.ts'
import type { ElicitationResponse } from '../content/elicitation.ts'
import type { ChatSession } from './state.ts'

/** Puts a form of the agent to the user, and completes with the answer. */
export async function askElicitation(_session: ChatSession, _params: JsonRecord): Promise<ElicitationResponse> {
  return { action: 'decline' }
}

/** Answers every open question, so that the agent doesn't wait for one that nobody will answer. */
export function sweepPendingAttention(_session: ChatSession, _trigger: 'cancel-turn' | (string & {})): void {}

/** A turn in the plan mode has ended: what the agent said last is its plan. */
export function recordPlanModeTurnProposal(_session: ChatSession, _stopReason: string): void {}
