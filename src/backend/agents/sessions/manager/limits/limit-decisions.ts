import type { LimitOutcome } from '#common/session/record.ts'
import type { SessionState } from '#common/session/state.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { LimitCutoff } from '#backend/agents/sessions/chat/session-callbacks.ts'
import type { ManagerContext } from '../manager-context.ts'

/** A usage limit cut a turn off: what now? */
export function decideAfterLimitCutoff(
  _context: ManagerContext,
  _session: AcpAgentSession,
  _cutoff: LimitCutoff,
  _options: { continueDeclined: boolean },
): void {}

export function limitDecisionOf(_context: ManagerContext, _id: string): LimitOutcome | undefined {
  return undefined
}

export function clearLimitDecision(_context: ManagerContext, _id: string): void {}

/** True when nobody may hear of the state before the decision is made. It is told with the outcome then. */
export function holdsStateChange(_context: ManagerContext, _id: string, _state: SessionState): boolean {
  return false
}
