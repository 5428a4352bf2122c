import { isBusy, isOver, isResting, type SessionState } from '#common/session/state.ts'
import { closeStream, publishState } from './stream.ts'
import type { ChatSession } from './state.ts'
import { dropWorkOfAgent, syncShellClaims } from './work/deferred-work.ts'

export interface StateChangeOptions {
  /** The change is not announced. */
  silent?: boolean
  /** The rest that follows is no news. */
  quietLanding?: boolean
  /** When it happened, in milliseconds; absent for now. */
  at?: number
}

/** The one place where a session's state changes, with all that a change puts an end to. */
export function setState(session: ChatSession, state: SessionState, options: StateChangeOptions = {}): void {
  const before = session.state
  if (state === before) return
  if (state !== 'errored') session.restingOnFailedTurn = false
  if (isBusy(before) && (isResting(state) || state === 'errored')) closeStream(session, 'turn')
  if (isOver(state) || state === 'errored') {
    session.recoveryPhase = undefined
    session.pendingAttention.clear()
    session.backgroundWork.clear()
    syncShellClaims(session)
    session.tracker.endUnreadHold()
  }
  if (isOver(state) && (!session.orbiterBinding || session.orbiterAgentExited)) {
    dropWorkOfAgent(session)
  }
  if (isBusy(state)) {
    session.tracker.endUnreadHold()
  } else {
    session.hostTurn.release()
    session.quietHostTurn = null
  }
  session.quietLanding = options.quietLanding ?? (session.quietLanding && isResting(before) && isResting(state))
  session.state = state
  session.lastStateChangeAt = options.at ?? Date.now()
  if (!options.silent) publishState(session)
}
