import { isBusy, isOver } from '#common/session/state.ts'
import type { FailedTurn, SessionFailure } from '../session-callbacks.ts'
import { setState } from '../state-changes.ts'
import type { ChatSession } from '../state.ts'
import { emitAgentOutput, emitUpdate, publishState, runEffect } from '../stream.ts'
import { hasDetachedAgents, hasLiveDeferredWork } from '../work/deferred-work.ts'

/** Decides where a session comes to rest when a turn has ended. */

/** Lets the session rest when nothing keeps it busy any more. */
export function settleUndispatched(session: ChatSession): void {
  const { pendingPromptCount, pendingAttention } = session
  // Sub-agents may still ask when the turn itself is over.
  const isOccupied = pendingPromptCount > 0 || pendingAttention.size > 0 || hasLiveDeferredWork(session)
  if (isOccupied || !isBusy(session.state)) {
    publishState(session)
  } else if (session.lastError) {
    emitLastError(session)
    setState(session, 'errored')
  } else if (session.lastStopReason === 'cancelled') {
    setState(session, 'idle')
  } else {
    landFinishedTurn(session)
  }
}

/**
 * Ends a finished turn. Its news are unread until somebody looks; while an agent still works on them in the background,
 * they wait.
 */
function landFinishedTurn(session: ChatSession): void {
  const { tracker, quietLanding, quietHostTurn } = session
  if (quietHostTurn) {
    setState(session, quietHostTurn.rest)
  } else if (hasDetachedAgents(session) && !quietLanding) {
    tracker.holdUnread()
    setState(session, 'idle')
  } else {
    setState(session, quietLanding ? 'idle' : 'unread')
  }
}

/** Adds the last error to the transcript, once. */
export function emitLastError(session: ChatSession): void {
  if (!session.lastError || session.lastErrorEmitted) return
  session.lastErrorEmitted = true
  emitUpdate(session, { type: 'error', message: session.lastError.message })
}

export interface TurnFailure {
  error: SessionFailure
  promptId?: string
}

/**
 * Ends a turn that has failed. `isRecovered`: its prompt was sent before a restart, so the failure is no reason to try
 * it again.
 */
export function settleFailedTurn(
  session: ChatSession,
  failure: TurnFailure,
  { isLogged = false, isRecovered = false } = {},
): void {
  const { error, promptId } = failure
  session.lastError = error
  session.lastErrorEmitted = false
  if (!isLogged) session.logger.warn('a turn failed', { sessionId: session.id, promptId, ...error })
  const isEnd = session.pendingPromptCount === 0
  if (isEnd && isOver(session.state)) return publishState(session)

  emitAgentOutput(session, { type: 'error', message: error.message })
  session.lastErrorEmitted = true
  const fact: FailedTurn = { error, ...(promptId && { promptId }), resting: isEnd }
  if (!isRecovered) runEffect(session, () => session.callbacks.onTurnFailed(session, fact))
  if (!isEnd) return
  setState(session, 'errored')
  session.restingOnFailedTurn = true
}
