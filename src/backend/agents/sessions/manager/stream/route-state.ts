import { isBusy, isOver } from '#backend/agents/sessions/chat/stream.ts'
import type { SessionState } from '#common/session/state.ts'
import { retryDeferredAutomaticMove } from '../limits/account-moves.ts'
import { holdsStateChange } from '../limits/limit-decisions.ts'
import { turnRetryOf } from '../limits/turn-retries.ts'
import type { ManagerContext } from '../manager-context.ts'
import { later } from '../ownership.ts'

const newsStates = new Set<SessionState>(['unread', 'waiting', 'errored'])

/**
 * A session, chat or terminal, is in this state now: marks it unseen when that is news and tells the inbox. A state that
 * was reported before changes nothing. Answers the state before.
 */
export function routeState(context: ManagerContext, id: string, state: SessionState): SessionState | undefined {
  const { inbox, live, memory, operations } = context
  later(context, id, () => retryDeferredAutomaticMove(context, id))
  const before = memory.lastStates.get(id)
  memory.lastStates.set(id, state)
  if (state === before) return before

  // The user goes on with it, so nobody has to be told any more.
  if (state === 'running') memory.recoveringSignIns.delete(id)
  const entry = live.get(id)
  const turnFailure = entry?.turnFailure()
  const hasFailed = state === 'errored' || turnFailure !== undefined
  // Whoever deals with the failure tells of it when that is done.
  if (hasFailed && turnRetryOf(context, id)) return before
  if ((hasFailed || state === 'unread') && holdsStateChange(context, id, state)) return before

  const isAsleep = isOver(state) && memory.sleepingStops.has(id)
  if (!isAsleep) {
    const landedQuietly = entry?.landedQuietly() ?? false
    later(context, id, () => inbox.stateChanged(id, { state, turnFailure, landedQuietly }))
  }
  const hasBrokenOff = isOver(state) && before !== undefined && (isBusy(before) || before === 'errored' || hasFailed)
  const isUnexpected = hasBrokenOff && !memory.isShuttingDown && !operations.has(id, 'stop')
  if (newsStates.has(state) || (hasFailed && !isOver(state)) || isUnexpected) memory.unseen.add(id)
  return before
}
