import type { ProgramStatusRecord } from '#common/terminal/program-status.ts'
import { confirmSubmission } from '../input/staged-prompt.ts'
import { releaseStartGateSoon } from '../input/start-gate.ts'
import { retirePendingRequests } from '../requests/open-requests.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { settleState } from './commit.ts'
import { landTurn, openTurn } from './turns.ts'

/** Takes the status that the program tells in its output. Without one, it has stopped telling. */
export function applyProgramStatus(session: TerminalSession, status: ProgramStatusRecord | undefined): void {
  const { run, tracker } = session
  const before = run.programDriver
  if (!session.isRunning) return
  if (!status) return endProgramReporting(session)
  if (before?.id === status.id && before.updatedAt === status.updatedAt && before.state === status.state) return
  run.programDriver = status
  if (Date.parse(status.updatedAt) < run.programIgnoreBefore) return

  const wasInDialog = before?.id === '' && before.state === 'blocked' && before.kind !== 'auth'
  if (wasInDialog && status.state !== 'blocked') closeProgramDialogs(session)
  run.programBlockedOn = status.state === 'blocked' ? status : undefined
  // Programs also call it work that a command runs on after the turn. A hook tells of the next one.
  const isAfterTurn = !run.turnOpen && tracker.detached()
  if (status.state === 'working' && !isAfterTurn) {
    openTurn(session)
    confirmSubmission(session)
  } else if (status.state === 'blocked') {
    // Before the first prompt it is a question of trust or a sign-in, and no turn.
    if (session.hadFirstTurn) openTurn(session)
    if (session.retainedPrompt) session.retainedPrompt.awaitingSignal = false
  } else {
    if (run.turnOpen) scheduleDemotion(session, status)
    releaseStartGateSoon(session)
  }
  settleState(session, 'program')
}

/** Ends the turn some time after the program says that it rests: it says so between two steps of a turn, too. */
function scheduleDemotion(session: TerminalSession, status: ProgramStatusRecord): void {
  const { run, services } = session
  const { demotionQuietMs, stopWaitMs } = services.times
  const reportedAt = Date.now()
  const awaitsStopHook = run.turnHooked && status.state !== 'idle'
  const settleProgramDemotion = () => {
    const quietMs = Date.now() - Math.max(run.lastOutputAt, reportedAt)
    if (quietMs < demotionQuietMs) return run.timers.set('demotion', demotionQuietMs - quietMs, settleProgramDemotion)
    if (awaitsStopHook) run.timers.set('demotion', stopWaitMs, () => demote(session, status))
    else demote(session, status)
  }
  run.timers.set('demotion', demotionQuietMs, settleProgramDemotion)
}

function demote(session: TerminalSession, { id, state, msg }: ProgramStatusRecord): void {
  if (!session.isRunning || !session.run.turnOpen) return
  const message = msg ?? `${session.adapterName} reported an error.`
  landTurn(session, 'program', {
    ...(state === 'error' && id === '' && { failure: { hostCode: 'unknown', message } }),
    cancelled: session.run.interruptArmedAt !== undefined,
    // Where hooks tell of every finished turn, one that ends without them was broken off in the terminal.
    ...(state === 'idle' && session.run.turnHooked && { quiet: session.run.interruptArmedAt === undefined }),
  })
}

function endProgramReporting(session: TerminalSession): void {
  const { id, run, services, statusFromOutput } = session
  const last = run.programDriver
  if (!last) return
  run.programDriver = run.programBlockedOn = undefined
  if (run.timers.clear('demotion') && !statusFromOutput) return demote(session, last)
  if (statusFromOutput && run.turnOpen) services.outputTimers.resume(id)
  settleState(session, 'program')
}

function closeProgramDialogs(session: TerminalSession): void {
  if (!session.adapter.hooks?.heldResponses?.programStatusEndsDialog) return
  const latest = Date.now() - session.services.times.dialogAgeMs
  retirePendingRequests(session, 'program_dialog_closed', ({ agentId, openedAt }) => !agentId && openedAt <= latest)
}
