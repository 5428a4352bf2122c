import { stripVTControlCharacters } from 'node:util'
import { isAsking } from '../activity/program-activity.ts'
import { releaseStartGateWhenDrawn } from '../input/start-gate.ts'
import { showWaitForDialog } from '../input/staged-prompt.ts'
import { readPasteMode } from '../input/typed-text.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { settleState } from './commit.ts'
import { readShownFailure } from './turn-failures.ts'
import { landOnTranscriptFailure, landTurn, openTurn } from './turns.ts'

/** Sequences that speak to the terminal itself, such as those that draw and delete pictures. */
// oxlint-disable-next-line no-control-regex -- they lie between control characters
const applicationCommands = /\x1b_[^\x1b]*\x1b\\/g

export function noteTerminalOutput(session: TerminalSession, chunk: string): void {
  const { id, run, services, adapter, statusFromOutput } = session
  if (!session.isRunning) return
  const text = stripVTControlCharacters(chunk.replace(applicationCommands, ''))
  // Some programs go on sending frames in which nothing is drawn while they rest.
  if (text !== '') run.lastOutputAt = Date.now()
  if (statusFromOutput || session.state === 'running') session.lastActiveAt = new Date().toISOString()
  run.takesPastes = readPasteMode(chunk) ?? run.takesPastes
  run.printedOutput ||= text.trim() !== ''
  if (session.state === 'spawning' || (run.dialogOnScreen && !adapter.redrawsDialogs)) {
    run.dialogOnScreen = false
    settleState(session, 'process')
  }
  if (adapter.redrawsDialogs && (run.turnOpen || run.dialogOnScreen) && !run.timers.has('dialog')) {
    run.timers.set('dialog', services.times.dialogLookMs, () => lookForDialog(session))
  }
  // A program that has only asked its terminal something is still loading, however long it is silent.
  if (text !== '' && run.printedOutput && (statusFromOutput || !run.inputQueue.isOpen))
    services.outputTimers.noteOutput(id)
}

const followsOutput = ({ statusFromOutput, run }: TerminalSession) =>
  statusFromOutput && !run.programDriver && !run.hookSeenSinceSpawn

/**
 * Opens a turn because the program draws. It may go on with a turn that was taken for ended, or only draw its screen
 * anew.
 */
export function noteOutputActive(session: TerminalSession): void {
  const { run, services } = session
  const isEcho = Date.now() - run.lastUserInputAt < services.times.echoMs
  if (!followsOutput(session) || !session.hadFirstTurn || run.turnOpen || isEcho || run.draftLine.dirty) return
  openTurn(session, { guessed: true })
  settleState(session, 'process')
}

async function lookForDialog(session: TerminalSession): Promise<void> {
  const { run } = session
  const isDialog = await isAsking(session)
  if (isDialog === undefined) return
  const isWaiting = isDialog && followsOutput(session) && run.turnOpen && !run.turnGuessed
  if (isWaiting === run.dialogOnScreen) return
  run.dialogOnScreen = isWaiting
  settleState(session, 'process')
}

async function endSilentTurn(session: TerminalSession): Promise<void> {
  const { id, run, services, adapter } = session
  const { lastOutputAt } = run
  if (run.failureWatch && (await landOnTranscriptFailure(session))) return
  const isWaiting = !run.turnGuessed && (await isAsking(session))
  const failure = isWaiting ? undefined : await readShownFailure(session).catch(() => undefined)
  if (!session.isRunning || !run.turnOpen || run.lastOutputAt !== lastOutputAt) return
  // A program that got its prompt with its start may have yet to draw what it asks first.
  const isStarting = !isWaiting && !failure && adapter.terminalReadyBy === 'line' && !run.lineSeen
  if (isWaiting === undefined || isStarting) return services.outputTimers.resume(id)
  run.dialogOnScreen = isWaiting
  if (isWaiting) settleState(session, 'process')
  else landTurn(session, 'process', { failure, cancelled: run.interruptArmedAt !== undefined })
}

/**
 * Lets prompts go to a program that shows no dialog. One that asks for trust or a sign-in draws again once it has its
 * answer, and then falls silent again.
 */
async function releaseWithoutDialog(session: TerminalSession): Promise<void> {
  // A screen that can't be read may show one.
  if ((await isAsking(session)) === false) releaseStartGateWhenDrawn(session)
  else showWaitForDialog(session)
}

export function noteOutputIdle(session: TerminalSession): void {
  const { run, adapter, statusFromOutput } = session
  if (followsOutput(session) && run.turnOpen) void endSilentTurn(session)
  // Where a hook tells of the start, silence before it is a dialog.
  const hasNoStartHook = statusFromOutput || adapter.hooks?.firstHookWithFirstPrompt
  const waitsForPerson = run.unqualifiedReason && session.retainedPrompt?.writeTag
  if (waitsForPerson || run.inputQueue.isOpen) return
  // The hook of its start may have come before the back end ended.
  if (hasNoStartHook || !run.freshProcess) void releaseWithoutDialog(session)
}
