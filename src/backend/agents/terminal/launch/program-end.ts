/*
 * Follows a terminal to its end and turns the way it ended into the session's final state. An end
 * that a stop expected, or that belongs to a session since replaced, is left alone. The others
 * become a lost link, a failure with the program's last words, or a plain termination. A resume
 * that fails soon after its start may first be offered as an attachment to a background worker.
 */
import type { SessionError } from '#common/session/record.ts'
import { SessionClosedError } from '#backend/agents/sessions/manager/session-errors.ts'
import type { TerminalExit } from '#backend/terminals/service/live-terminal.ts'
import { commitTerminalState } from '../states/commit.ts'
import { livenessOf, noteTerminalProcessEnded, retireUnconfirmedStop } from '../stopping.ts'
import type { TerminalSession } from '../terminal-session.ts'

const lastWordLines = 6

/** Waits for the end of the session's terminal. If a stop has asked for that end, the stop reports it. */
export async function followProgramEnd(session: TerminalSession): Promise<void> {
  const { adapterName, run, services } = session
  const { exitCode, signal, stopped } = await services.terminals.waitForTerminalExit(run.terminalId)
  // Asked again after the awaits below, since a stop or a new launch may have taken the session
  // over in the meantime.
  const isUnexplained = () => session.isCurrent && !run.resources.disposed && session.expectedExit === undefined
  if (!isUnexplained()) return
  const isUnknown = exitCode === null && signal === null
  // With neither code nor signal, only the link is known to have ended. The program counts as
  // possibly running unless its process is known and found dead.
  const mayRun = isUnknown && (!run.process || (await livenessOf(services, run.process)) !== 'dead')
  // A program ended by a signal has a null code, which is not 0 and so counts as a failure, unless
  // the terminal was stopped.
  const hasFailed = !stopped && exitCode !== 0
  const lastError = hasFailed && !mayRun ? await describeExit(session, { exitCode, signal }) : undefined
  if (!isUnexplained()) return
  // An earlier stop that could not be confirmed is settled by this end, but only if the program is
  // surely gone.
  if (session.unconfirmedStop) return mayRun ? undefined : retireUnconfirmedStop(session)
  if (mayRun) {
    const message = `Orvane lost its link to ${adapterName}, which may still be running.`
    return noteTerminalProcessEnded(session, { state: 'errored', lastError: { code: 'session_link_lost', message } })
  }
  // Only an early exit hints at a refused resume. Past `resumeConfirmMs` the failure is reported
  // as it is.
  const candidate =
    Date.now() - run.startedAt < services.times.resumeConfirmMs ? run.backgroundAttachCandidate : undefined
  if (lastError && candidate && (await offerBackgroundAttach(session, candidate))) return
  if (!isUnexplained()) return
  // The time of stopping is stored only for an end without an error.
  if (!lastError) services.db.setSessionStoppedAt(session.id, new Date().toISOString())
  noteTerminalProcessEnded(session, { state: lastError ? 'errored' : 'terminated', lastError })
}

async function describeExit(session: TerminalSession, { exitCode, signal }: TerminalExit): Promise<SessionError> {
  const { adapterName, terminalId, services } = session
  const how = signal ? `was ended by ${signal}` : exitCode === null ? 'has ended' : `exited with code ${exitCode}`
  // If the screen can't be read, the message has just its first line, such as one ending in
  // "exited with code 1."
  const screen = await services.terminals.readTerminalLines(terminalId, { lines: 100 }).catch(() => undefined)
  // Blank lines are dropped before counting, so a screen of 40 lines with 4 that hold text gives
  // those 4, and one with 10 gives the last 6.
  const lastWords = screen?.lines.filter((line) => line.trim() !== '').slice(-lastWordLines) ?? []
  return { code: 'program_error', message: [`${adapterName} ${how}.`, ...lastWords].join('\n') }
}

/**
 * Asks for the background worker of a conversation: a program refuses to resume what it runs in the background. True
 * when that worker is offered in place of a failure.
 */
async function offerBackgroundAttach(session: TerminalSession, candidate: string): Promise<boolean> {
  const { id: sessionId, adapter, run, services } = session
  // Cleared first, so that the same run makes this offer once.
  run.backgroundAttachCandidate = undefined
  if (!adapter.backgroundAttach || services.manager().isStopping(sessionId)) return false
  services.logger.info('terminal resume exited before it was confirmed; asking for a background worker', { sessionId })
  // Committed before the relaunch, so that the state shows the wait while it goes on. The flag is
  // reset below whatever the outcome.
  session.awaitingBackgroundAttach = true
  commitTerminalState(session)
  try {
    return await services.manager().relaunchAsBackgroundAttach(session, candidate)
  } catch (err) {
    // A session closed during the relaunch is an ordinary outcome and not worth a warning.
    if (!(err instanceof SessionClosedError))
      services.logger.warn('background attach relaunch failed', { sessionId, err })
    return false
  } finally {
    session.awaitingBackgroundAttach = false
  }
}
