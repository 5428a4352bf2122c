import { isOver, isResting } from '#common/session/state.ts'
import type { ChatSession } from '../state.ts'

/** Whether the session's inbox may wake it now. */
export function inboxWakeState(session: ChatSession): 'closed' | 'starting' | 'idle' | 'busy' {
  const { state, connection, startupDropTolerant, ready } = session
  const isClosed = isOver(state) || state === 'errored'
  if (isClosed || (connection?.signal.aborted && !startupDropTolerant)) return 'closed'
  if (!ready) return 'starting'
  const rests = isResting(state) || state === 'initialized'
  return rests && isFree(session) ? 'idle' : 'busy'
}

const lastingFailures = new Set<string | undefined>(['auth_failed', 'quota_exhausted', 'process_gone'])

/** Whether the inbox may wake a session whose last turn has failed: news may be what gets it going again. */
export function inboxWakeAfterFailure(session: ChatSession): 'closed' | 'idle' | 'busy' {
  const { state, restingOnFailedTurn, lastError, connection, orbiterAgentExited, ready } = session
  if (state !== 'errored' || !restingOnFailedTurn || lastingFailures.has(lastError?.code)) return 'closed'
  if (!connection || connection.signal.aborted || orbiterAgentExited) return 'closed'
  return ready && isFree(session) ? 'idle' : 'busy'
}

function isFree({ inFlightPrompt, pendingPromptCount, quotaHoldState }: ChatSession): boolean {
  return !inFlightPrompt && pendingPromptCount === 0 && !quotaHoldState
}
