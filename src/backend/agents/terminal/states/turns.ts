import { stripInjectedContext } from '#common/prompts/injected-context.ts'
import { sessionTitleFromPrompt } from '#common/prompts/session-title.ts'
import type { TurnFailure } from '#backend/agents/adapters/hooks/hook-event.ts'
import { releaseStartGateWhenDrawn } from '../input/start-gate.ts'
import { noteInterruptFact, noteStatusFact } from '../observed/session-facts.ts'
import { retirePendingRequests } from '../requests/open-requests.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { settleState, type Mover } from './commit.ts'
import { storeBackgroundWork } from './stored-work.ts'
import { takeTranscriptFailure, watchForTurnFailure } from './turn-failures.ts'

/** Opens a turn: the program is at work. Does not commit. */
export function openTurn(session: TerminalSession, { guessed = false } = {}): void {
  const { run } = session
  run.timers.clear('demotion')
  run.turnGuessed = guessed && (run.turnGuessed || !run.turnOpen)
  if (run.turnOpen) return
  run.turnOpen = true
  run.turnOpenedAt = Date.now()
  run.notedFailure = undefined
  run.backgroundAttachCandidate = undefined
  session.lastActiveAt = new Date().toISOString()
  if (guessed) return
  session.lastError = undefined
  session.lastStopReason = undefined
  session.quietLanding = false
  session.tracker.endUnreadHold()
  run.timers.clear('inbox-wake')
  run.timers.clear('extension-prompt')
}

/** Opens the turn of a prompt: the one that Orvane sent, or else one that the person typed. */
export function notePromptTurn(session: TerminalSession, reportedText: string): void {
  const { id, run, services } = session
  const sent = run.sentPrompt
  run.sentPrompt = undefined
  disarmInterrupt(session)
  session.lastSentAt = new Date().toISOString()
  if (!session.hadFirstTurn) services.db.updateSessionMetadata(id, { hasMessages: true, hostStarted: true })
  session.hadFirstTurn = true
  watchForTurnFailure(session, Date.now())

  const reason = sent?.origin?.kind === 'orvane' ? sent.origin.reason : undefined
  if (reason === 'turn_retry' && session.turn) return
  const continuation = reason === 'limit_continue'
  const promptText = continuation
    ? (session.turn?.promptText ?? '')
    : (sent?.text ?? stripInjectedContext(reportedText))
  const origin = continuation ? session.turn?.origin : sent?.origin
  session.turn = { worked: false, promptText, origin, continuation, reported: false }
  if (session.label === session.adapterName) session.label = sessionTitleFromPrompt(promptText) || session.label
  if (!sent) services.manager().onPromptTurn(session)
  if (!sent?.origin && !sent?.inboxOnly) services.inbox.notePersonTurn(id)
}

export interface TurnEnd {
  failure?: TurnFailure
  cancelled?: boolean
  /** The turn has ended without anything that would be new to read. */
  quiet?: boolean
}

/** Ends the turn. Work that the turn has started may keep the session running until that has ended too. */
export function landTurn(session: TerminalSession, by: Mover, end: TurnEnd = {}): void {
  const { id, run, services, tracker } = session
  const { failure = run.notedFailure, cancelled = false, quiet = run.turnGuessed } = end
  run.timers.clear('demotion')
  if (cancelled && run.interruptTyped) services.inbox.noteStopped(id)
  disarmInterrupt(session)
  run.programBlockedOn = undefined
  run.notedFailure = undefined
  run.turnOpen = run.turnHooked = run.turnGuessed = false
  run.promptsBehindTurn = []
  noteStatusFact(session, { turnEnded: true })
  if (cancelled) run.failureWatch = undefined
  retirePendingRequests(session, 'turn_ended', ({ agentId }) => cancelled || agentId === undefined)

  session.quietLanding = quiet
  if (!quiet) {
    session.lastActiveAt = session.lastReceivedAt = new Date().toISOString()
    session.lastStopReason = cancelled ? 'cancelled' : undefined
    session.restState = cancelled ? 'idle' : 'unread'
  }
  if (failure && !cancelled) {
    session.lastError = { code: 'program_error', message: failure.message, hostCode: failure.hostCode }
    session.isFailureNew = true
  }
  if (tracker.workAtRisk() && !cancelled && !failure) tracker.holdUnread()
  else tracker.endUnreadHold()
  settleState(session, by, !tracker.unreadHeld)
}

/**
 * Ends a turn at a usage limit. The usage is read first, because what becomes of the session depends on when the limit
 * resets.
 */
export async function landAtLimit(session: TerminalSession, failure: TurnFailure): Promise<void> {
  const { id: sessionId, adapterId, accountId, run, services } = session
  openTurn(session)
  run.notedFailure = failure
  await services.launching.quotaHolds
    .refreshForLimit(adapterId, accountId, true)
    .catch((err: unknown) => services.logger.debug('usage not read at a limit', { sessionId, err }))
  if (session.isRunning && run.notedFailure === failure) landTurn(session, 'program', { quiet: false })
}

/** Ends the turn, or corrects how it ended, when its transcript says that it has failed. True when it does. */
export async function landOnTranscriptFailure(session: TerminalSession): Promise<boolean> {
  const failure = await takeTranscriptFailure(session)
  if (!failure) return false
  session.run.programIgnoreBefore = Date.now()
  if (failure.hostCode === 'session_limit') await landAtLimit(session, failure)
  else landTurn(session, 'program', { failure, quiet: false })
  return true
}

export function noteTranscriptGrew(session: TerminalSession, size: number): void {
  const { id: sessionId, run, services } = session
  if (!run.failureWatch || run.failureWatch.probedAtSize === size) return
  run.failureWatch.probedAtSize = size
  landOnTranscriptFailure(session).catch((err: unknown) =>
    services.logger.warn('a failed terminal turn was not landed', { sessionId, err }),
  )
}

export function noteWorkChanged(session: TerminalSession): void {
  const { tracker } = session
  storeBackgroundWork(session)
  if (session.state === 'spawning') return
  settleState(session, 'program', !tracker.workAtRisk() && tracker.endUnreadHold())
}

export function disarmInterrupt({ run }: TerminalSession): void {
  run.timers.clear('interrupt')
  run.interruptArmedAt = undefined
  run.interruptTyped = false
}

/**
 * Ends the turn some time after the interrupt key was sent. Most programs don't say that they obeyed, so their silence
 * has to tell.
 */
export function armInterruptGrace(session: TerminalSession): void {
  const { run, services } = session
  const { interruptQuietMs, interruptGiveUpMs } = services.times
  const armedAt = Date.now()
  const look = () => {
    if (!session.isRunning || !(run.turnOpen || session.tracker.unreadHeld)) return
    const quietMs = Date.now() - Math.max(run.lastOutputAt, armedAt)
    if (quietMs >= interruptQuietMs) {
      run.programIgnoreBefore = Date.now()
      noteInterruptFact(session)
      landTurn(session, 'user', { cancelled: true, quiet: false })
      // The program has done what a key asked of it, so it takes input.
      releaseStartGateWhenDrawn(session)
    } else if (Date.now() - armedAt >= interruptGiveUpMs) run.interruptArmedAt = undefined
    else run.timers.set('interrupt', interruptQuietMs - quietMs, look)
  }
  run.interruptArmedAt = armedAt
  run.timers.set('interrupt', interruptQuietMs, look)
}
