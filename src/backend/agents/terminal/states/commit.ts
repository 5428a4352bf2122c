import { isBusy, isResting, type SessionState } from '#common/session/state.ts'
import { statedRetryKind } from '#backend/agents/adapters/shared/stated-failure.ts'
import { isPassingFailure } from '#backend/agents/sessions/manager/limits/turn-retries.ts'
import { activityOf } from '../activity/program-activity.ts'
import { storeDialogs } from '../requests/stored-dialogs.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { shownFailureCode } from './turn-failures.ts'

export type Mover = NonNullable<TerminalSession['lastMovedBy']>

/** Changes only the session's fields. `commitTerminalState` stores and announces the change. */
export function move(session: TerminalSession, state: SessionState, by: Mover): void {
  session.state = state
  session.lastMovedBy = by
}

/** Gives a running session the state that follows from what is known of its program, and commits. */
export function settleState(session: TerminalSession, by: Mover, landed = false): void {
  if (!session.isRunning) return
  const doing = activityOf(session)
  const isAtWork = doing === 'working' || doing === 'unknown'
  move(session, doing === 'asking' ? 'waiting' : isAtWork ? 'running' : session.restState, by)
  commitTerminalState(session, landed)
}

/** The one way by which a change of a terminal session is stored and announced. */
export function commitTerminalState(session: TerminalSession, landed = false): void {
  if (!session.isCurrent) return
  const { id: sessionId, state, publishedState: from, lastMovedBy: by, services } = session
  // The manager decides on a retry or a continuation before anybody hears that the turn has failed.
  checkTurnFailure(session)
  session.publishedState = state
  session.lastMovedBy = undefined
  if (state !== 'waiting') session.run.programBlockedOn = undefined
  storeDialogs(session)
  if (state !== from) {
    session.lastStateChangeAt = Date.now()
    const held = session.tracker.unreadHeld
    services.logger.debug('terminal session state transition', { sessionId, from, to: state, by, held })
    services.feeds.poke(sessionId, state)
  }
  services.manager().onStateChanged(session, landed)
  if (from && isBusy(from) && !isBusy(state)) runTurnEndedEffects(session)
  if (landed) services.upward.afterTurn(session)
  services.upward.afterCommit(session)
}

function checkTurnFailure(session: TerminalSession): void {
  const { turnFailure: failure, run } = session
  const manager = session.services.manager()
  if (!failure || !isResting(session.state)) return manager.onLeftTurnFailure(session)
  if (!session.isFailureNew) return
  session.isFailureNew = false
  // Nobody knows whether the failure of a turn was dealt with that began under an earlier back end.
  if (!session.turn && !run.freshProcess) return
  if (failure.code !== 'session_limit') {
    const isPassing = isPassingFailure(failure.code) || isPassingFailure(statedRetryKind(failure.message))
    return manager.onTurnFailed(session, isPassing && failure.code !== shownFailureCode)
  }
  checkLimitTurn(session)
}

function checkLimitTurn(session: TerminalSession): void {
  const turn = (session.turn ??= { worked: false, promptText: '', continuation: false, reported: false })
  if (turn.reported) return
  turn.reported = true
  const { worked: producedOutput, promptText, origin, continuation } = turn
  session.services
    .manager()
    .onLimitTurn(session, { producedOutput, promptText, continuation, ...(origin && { origin }) })
}

function runTurnEndedEffects({ adapterId, accountId, worktreePath, services }: TerminalSession): void {
  services.refreshLogin(adapterId, accountId)
  if (!services.isWatched(worktreePath))
    services.events.emit('git-changed', { repoPath: worktreePath, scopes: ['all'] })
}
