import { emptyInputLine, trackTerminalInputLine } from '#backend/agents/sessions/submissions/terminal-input-line.ts'
import type { TerminalInputRecorder } from '#backend/terminals/hosted/hosted-terminal.ts'
import { readKeyFocus } from '../activity/program-activity.ts'
import { leaveToDialog } from '../requests/open-requests.ts'
import { commitTerminalState, settleState } from '../states/commit.ts'
import { armHookSilenceWatch } from '../states/hook-silence.ts'
import { armInterruptGrace, disarmInterrupt, notePromptTurn, openTurn } from '../states/turns.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { emptyLineScan, scanTypedInput } from './typed-text.ts'

/** Follows the program's input line by the keys that went in. */

export const escapeKey = '\x1b'
/** Escape and Ctrl+C, each also in the form of terminals that tell more keys apart. */
const interruptKeys = new Set([escapeKey, '\x1b[27u', '\x1b[27;1u', '\x03', '\x1b[99;5u'])

export function createTerminalInputObserver(session: TerminalSession): TerminalInputRecorder {
  const { run } = session
  return {
    beforeInput: (data) => noteTypedInput(session, data),
    inputSettled: (inputBytes) => scheduleCleanDraftRecord(session, inputBytes),
    rejoined(draft) {
      run.storedDraft = draft
      if (draft !== 'clean') run.draftLine = { dirty: true, inPaste: false, lineStart: 'unknown' }
    },
  }
}

/** Types text that is not the person's, so that it doesn't count as a draft of theirs. */
export function writeOwnInput(session: TerminalSession, data: string): void {
  const endSuppression = session.suppressInputObserver()
  try {
    session.services.terminals.sendInput(session.terminalId, data)
  } finally {
    endSuppression()
  }
}

function noteTypedInput(session: TerminalSession, data: string): void {
  const { id, run, services } = session
  const before = run.draftLine
  const { state: line, touched } = trackTerminalInputLine(before, data)
  const isOwn = run.ownWrites > 0
  if (!touched) return void (run.draftLine = line)
  if (!isOwn) run.lastUserInputAt = Date.now()
  if (!isOwn && run.turnOpen && !run.dialogOnScreen && interruptKeys.has(data)) {
    run.interruptTyped = true
    armInterruptGrace(session)
  }
  if (!isOwn && session.state === 'waiting') {
    // The keys go to a dialog, not to the line.
    const released = services.hooks
      .releaseHiddenDialogs(id)
      .flatMap((requestId) => run.openPrompts.get(requestId) ?? [])
    for (const request of released) leaveToDialog(request)
    return released.length > 0 ? commitTerminalState(session) : undefined
  }

  if (!isOwn && line.dirty && (!before.dirty || run.keysInDoubt > 0)) void forgetKeyOfDialog(session)
  const { submittedPrompt, ...scan } = scanTypedInput(run.lineScan, data)
  run.draftFromEscape = isOwn && data === escapeKey && (!before.dirty || run.draftFromEscape)
  run.draftLine = line
  run.lineScan = scan
  run.submitUnreported = line.lineStart === 'empty' && before.lineStart !== 'empty'
  if (line.dirty) recordDirtyLine(session)
  if (submittedPrompt && before.lineStart !== 'command') noteSubmittedPrompt(session)
  if (before.dirty && !line.dirty) services.upward.afterCommit(session)
}

/**
 * Takes back what a key has told of the input line, if it answered a dialog that only the screen shows: such a key
 * leaves the line as clean as it was.
 */
async function forgetKeyOfDialog(session: TerminalSession): Promise<void> {
  const { run } = session
  if (!session.adapter.terminalKeyFocus || run.terminalId === '') return
  const key = ++run.keysInDoubt
  const wasDialog = (await readKeyFocus(session).catch(() => 'unknown')) === 'dialog'
  if (run.keysInDoubt !== key) return
  run.keysInDoubt = 0
  if (!wasDialog || !session.isRunning) return
  disarmInterrupt(session)
  resetInputLine(session)
  session.services.upward.afterCommit(session)
}

/** Begins a turn with the Enter that a program without hooks got: nothing else tells of it. */
export function noteSubmittedPrompt(session: TerminalSession): void {
  const { id, run, services } = session
  if (!session.isRunning) return
  if (!session.statusFromOutput) return armHookSilenceWatch(session, run.inputQueue.isOpen)
  notePromptTurn(session, '')
  if (run.programDriver) return commitTerminalState(session)
  openTurn(session)
  services.outputTimers.resume(id)
  settleState(session, 'user')
}

/** Notes that the program has taken the line. What the person has typed since its Enter stays theirs. */
export function noteLineTaken(session: TerminalSession): void {
  const { run } = session
  if (run.draftLine.dirty && (run.submitUnreported || run.lineScan.line === 'empty')) resetInputLine(session)
}

export function resetInputLine(session: TerminalSession): void {
  const { run } = session
  run.draftLine = emptyInputLine
  run.lineScan = emptyLineScan
  run.draftFromEscape = run.submitUnreported = false
  scheduleCleanDraftRecord(session)
}

/**
 * Stores that the person's text stands on the line. This happens at once, and before the input: the next back end must
 * never take a line for clean that isn't.
 */
function recordDirtyLine({ run, services, terminalId }: TerminalSession): void {
  run.timers.clear('clean-draft')
  if (run.storedDraft === 'dirty' || terminalId === '') return
  if (services.terminals.saveAgentRecovery(terminalId, { inputDraft: 'dirty' })) run.storedDraft = 'dirty'
}

export function scheduleCleanDraftRecord(session: TerminalSession, inputBytes?: number): void {
  const { run, services } = session
  if (run.draftLine.dirty || run.storedDraft === 'clean') return
  run.timers.set('clean-draft', services.times.cleanDraftMs, () => {
    const record = { inputDraft: 'clean' as const, ...(inputBytes !== undefined && { inputBytes }) }
    if (session.isRunning && services.terminals.saveAgentRecovery(run.terminalId, record)) run.storedDraft = 'clean'
  })
}
