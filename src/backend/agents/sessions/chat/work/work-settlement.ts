import { isBusy } from '#common/session/state.ts'
import { setState } from '../state-changes.ts'
import { ChatSession } from '../state.ts'
import { publishState } from '../stream.ts'
import { settleUndispatched } from '../turn/turn-settlement.ts'
import { hasHeldWork, hasDetachedAgents } from './deferred-work.ts'

/**
 * Runs a step that may end work, and then what follows from that: a turn that was held ends, or the agent goes on with
 * what its workers have brought; news that was held back for them is told.
 */
export function withWorkSettled(session: ChatSession, step: () => void, hadHeldWork = hasHeldWork(session)): void {
  session.transport.runSettlement(() => {
    step()
    if (hadHeldWork && !hasHeldWork(session)) settleAfterHeldWork(session)
    releaseUnreadHold(session)
  })
}

function settleAfterHeldWork(session: ChatSession): void {
  const { hostTurn, inFlightPrompt, state, transport } = session
  if (inFlightPrompt) hostTurn.noteHeldWorkEndedInTurn()
  if (inFlightPrompt || !isBusy(state)) return publishState(session)
  const land = () => transport.runSettlement(() => settleUndispatched(session))
  if (hostTurn.arm(land)) publishState(session)
  else settleUndispatched(session)
}

function releaseUnreadHold(session: ChatSession): void {
  if (!session.tracker.unreadHeld || hasDetachedAgents(session)) return
  session.tracker.endUnreadHold()
  if (session.state === 'idle') setState(session, 'unread')
}
