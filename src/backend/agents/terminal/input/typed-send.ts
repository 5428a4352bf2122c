import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { TerminalSendOptions } from '#backend/agents/sessions/manager/ports/terminal-agents.ts'
import { TerminalPromptRejectedError } from '#backend/agents/sessions/manager/session-errors.ts'
import { lineChanges, mayBeAsking, readActivity, readLine } from '../activity/program-activity.ts'
import { commitTerminalState } from '../states/commit.ts'
import type { SentPrompt } from '../terminal-run.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { attachmentParts } from './attachments.ts'
import { sendThroughExtension } from './extension-prompts.ts'
import { resetInputLine, writeOwnInput } from './input-line.ts'
import { isCommandPrompt, withContext } from './prompt-context.ts'
import type { RetainedPrompt } from './retained-prompt.ts'
import {
  atRest,
  doubtDelivery,
  dropRetainedPrompt,
  failInitialPromptDelivery,
  retainPrompt,
  settleReviewItems,
} from './staged-prompt.ts'
import { releaseStartGate } from './start-gate.ts'
import { toTypedText } from './typed-text.ts'

type Obstacle = 'dialog_open' | 'input_line_not_empty'
/** How typing has ended. `dropped`: the text is on the line, but the Enter was held back. */
type TypingOutcome = 'submitted' | 'dropped' | Obstacle

const clearLineKey = '\x15'
const maxRememberedPromptIds = 100

/** Brings a prompt to the program. One that can't be typed now is staged: it is never typed into something else. */
export async function sendTerminalPrompt(session: TerminalSession, text: string, options: TerminalSendOptions) {
  const { run, sentPromptIds } = session
  const { promptId, attachments = [], origin, staged } = options
  if (!session.takesInput) throw notRunning(session)
  if (sentPromptIds.has(promptId) || (text.trim() === '' && attachments.length === 0)) return
  sentPromptIds.add(promptId)
  if (sentPromptIds.size > maxRememberedPromptIds) sentPromptIds.delete([...sentPromptIds][0]!)
  try {
    if (staged) releaseStartGate(session)
    if (!run.inputQueue.isOpen) return stageUntilReady(session, text, options)
    const outcome = await run.inputQueue.enqueue(async () => {
      const mayUseExtension = attachments.length === 0 && !staged && !isCommandPrompt(text)
      if (mayUseExtension && (await sendThroughExtension(session, { text, origin }, promptId))) return 'submitted'
      if (!session.takesInput) throw notRunning(session)
      const retained = staged ? session.retainedPrompt : retainPrompt(session, draftOf(session, text, options))
      // The person who submits a staged prompt or held messages has the line before their eyes.
      const passesLine = staged !== undefined || session.sendingHeld === 'forced'
      return retained && deliverRetained(session, retained, passesLine)
    })
    if (outcome === undefined) throw notRunning(session)
    if (staged && outcome !== 'submitted') {
      const reason = `${session.adapterName} waits for an answer in its terminal.`
      throw new TerminalPromptRejectedError('staged_prompt_waiting', `The prompt was not sent. ${reason}`)
    }
  } catch (err) {
    sentPromptIds.delete(promptId)
    throw err
  }
}

const notRunning = ({ adapterName }: TerminalSession) =>
  new TerminalPromptRejectedError(
    'resume_required',
    `The prompt was not sent. ${adapterName} is not running. Resume the session first.`,
  )

type PromptMarks = Pick<TerminalSendOptions, 'attachments' | 'origin' | 'promptId' | 'reviewItems'>

/** The prompt as it is staged. What was pasted for the line while the program started goes with it. */
export function draftOf(
  session: TerminalSession,
  text: string,
  marks: PromptMarks,
): Omit<RetainedPrompt, 'deliveryId'> {
  const { retainedPrompt: before, run, adapterName } = session
  if (before && !before.submitted && !before.pasteOnly) {
    const reason = `An earlier prompt for ${adapterName} is still waiting to be submitted. Submit or cancel it first.`
    throw new TerminalPromptRejectedError('staged_prompt_waiting', `The prompt was not sent. ${reason}`)
  }
  const pasted = before?.pasteOnly ? before.payload : { prompt: '' }
  if (before?.writeTag) run.inputQueue.cancelTagged(before.writeTag)
  const { attachments = [], origin, promptId, reviewItems: ids = [] } = marks
  return {
    payload: { prompt: pasted.prompt + text, attachments: [...(pasted.attachments ?? []), ...attachments] },
    state: { status: 'waiting_for_user', reason: run.unqualifiedReason ?? 'readiness_unverified' },
    pasteOnly: false,
    senders: origin ? [{ offset: pasted.prompt.length, origin }] : [],
    reviewItems: [{ promptId, ids }],
  }
}

/** Keeps the prompt, and types it once the program is known to take input. */
export function stageUntilReady(session: TerminalSession, text: string, marks: PromptMarks): void {
  stage(session, { ...draftOf(session, text, marks), typesItself: !session.run.unqualifiedReason })
}

/** Stages the first prompt, which was kept before the program was started. */
export function stageFirstPrompt(session: TerminalSession, kept: RetainedPrompt): void {
  const { unqualifiedReason } = session.run
  const state = { status: 'waiting_for_user', reason: unqualifiedReason ?? 'readiness_unverified' } as const
  stage(session, { ...kept, state, typesItself: !unqualifiedReason })
}

/** Stages the prompt that the last back end could not type before it ended, for a program that has outlived it. */
export function stageAgain(session: TerminalSession): void {
  const { retainedPrompt: retained } = session
  if (retained?.typesItself && retained.state.status === 'waiting_for_user') stage(session, retained)
}

function stage(session: TerminalSession, prompt: Omit<RetainedPrompt, 'deliveryId'>): void {
  const { id: sessionId, run, services } = session
  const writeTag = `staged-${randomUUID()}`
  // While the program still starts, there is no need to tell the person that the prompt waits.
  const awaitingSignal = prompt.typesItself === true && !run.inputQueue.isOpen && !run.programBlockedOn
  const retained = retainPrompt(session, { ...prompt, writeTag, awaitingSignal })
  if (awaitingSignal && !run.timers.has('hook-silence')) {
    run.timers.set('start-silence', services.times.hookSilenceMs, () => {
      retained.awaitingSignal = false
      commitTerminalState(session)
    })
  }
  if (session.firstTurn === 'none') session.firstTurn = 'held'
  run.inputQueue
    .enqueue(() => deliverRetained(session, retained, retained.submitting === true), writeTag)
    .catch((err: unknown) => services.logger.warn('a staged terminal prompt was not typed', { sessionId, err }))
  commitTerminalState(session)
}

async function deliverRetained(session: TerminalSession, retained: RetainedPrompt, passesLine: boolean) {
  const { payload, senders } = retained
  const isFirst = !session.hadFirstTurn
  const keep = (reason: Obstacle | 'readiness_unverified') => {
    retainPrompt(session, { ...atRest(retained), state: { status: 'waiting_for_user', reason } })
    if (session.firstTurn === 'none') session.firstTurn = 'held'
    commitTerminalState(session)
  }
  // From here on it can be neither cancelled nor claimed.
  Object.assign(retained, { submitted: true, isTyping: true, writeTag: undefined })
  let current = retained
  let outcome: TypingOutcome
  try {
    outcome = await typeTerminalPrompt(
      session,
      { text: payload.prompt, origin: senders[0]?.origin },
      {
        attachments: payload.attachments,
        passesLine,
        beforeWrite: () => void (current = retainPrompt(session, { ...retained, written: true })),
      },
    )
  } catch (err) {
    if (session.isCurrent) keep('readiness_unverified')
    throw err
  }
  current.isTyping = false
  if (outcome === 'submitted') {
    session.firstTurn = 'delivered'
    settleReviewItems(session.services, session.id, retained, 'sent')
  }
  if (!session.isCurrent || session.retainedPrompt !== current) return outcome
  if (outcome === 'dropped') doubtDelivery(session)
  else if (outcome !== 'submitted') keep(outcome)
  else awaitConfirmation(session, payload.prompt, isFirst)
  return outcome
}

/**
 * Waits for the hook that confirms the prompt. No hook confirms a command, or what the program queues behind its turn.
 */
function awaitConfirmation(session: TerminalSession, text: string, isFirst: boolean): void {
  const { run, services, statusFromOutput, retainedPrompt } = session
  const isOfOrvane = retainedPrompt?.senders.some(({ origin }) => origin.kind === 'orvane')
  // A turn that is only guessed from output may be this prompt's own.
  if (run.turnHooked && retainedPrompt && !isOfOrvane && !isCommandPrompt(text))
    run.promptsBehindTurn.push(retainedPrompt)
  if (statusFromOutput || run.turnOpen || run.hooksSilentLapsed || isCommandPrompt(text)) dropRetainedPrompt(session)
  else {
    const fail = isFirst ? failInitialPromptDelivery : doubtDelivery
    run.timers.set('submit-confirm', services.times.submitConfirmMs, () => fail(session))
  }
  commitTerminalState(session)
}

interface TypingOptions {
  attachments?: readonly PromptAttachment[]
  passesLine?: boolean
  beforeWrite?: () => void
}

/**
 * Pastes a prompt and presses Enter. Call it as a job of the input queue. What the person types meanwhile comes after it:
 * between the two, it would become a part of the prompt.
 */
export async function typeTerminalPrompt(
  session: TerminalSession,
  prompt: SentPrompt,
  options: TypingOptions = {},
): Promise<TypingOutcome> {
  const { run, services } = session
  const files = await attachmentParts(session, options.attachments)
  // Keys that still wait for an earlier prompt come before this one.
  await run.keysReleased
  const letKeysThrough = services.terminals.holdKeys(session.terminalId)
  let outcome: TypingOutcome | undefined
  try {
    return (outcome = await typeOnLine(session, prompt, files, options))
  } finally {
    if (outcome === 'dialog_open' || outcome === 'input_line_not_empty') letKeysThrough()
    else {
      const isRead = Promise.all([sleep(services.times.keysAfterEnterMs), run.enterRead])
      run.keysReleased = isRead.then(letKeysThrough, letKeysThrough)
    }
  }
}

/**
 * Waits a moment after the last keys. Programs overlook a key that they read together with a paste, such as the one
 * that has just cleared the line.
 */
async function settleKeys({ run, services }: TerminalSession): Promise<void> {
  const restMs = run.lastUserInputAt + services.times.pasteAfterMs - Date.now()
  if (restMs > 0) await sleep(restMs)
}

async function typeOnLine(
  session: TerminalSession,
  prompt: SentPrompt,
  files: readonly string[],
  { passesLine = false, beforeWrite }: TypingOptions,
): Promise<TypingOutcome> {
  const { run, services } = session
  const { times } = services
  await settleKeys(session)
  if (mayBeAsking(await readActivity(session))) return 'dialog_open'
  if (!session.takesInput) throw notRunning(session)
  if (run.draftFromEscape) {
    writeOwnInput(session, session.adapter.terminalClearInput ?? clearLineKey)
    // A program that puts a prompt back on the line forgets it.
    if (!session.turn?.worked) run.takeBackTold?.()
    await sleep(services.times.pasteAfterMs)
    if (!session.takesInput) throw notRunning(session)
  }
  if (run.draftLine.dirty && !passesLine) return 'input_line_not_empty'

  const composed = withContext(session, prompt)
  // Behind a backslash, many programs take the Enter for a line break.
  const needsBlank = composed.text.endsWith('\\') || (composed.text !== '' && files.length > 0)
  const parts = [needsBlank ? `${composed.text} ` : composed.text, ...files].filter(Boolean)
  const lineBefore = await readLine(session)
  beforeWrite?.()
  for (const part of parts) writeOwnInput(session, toTypedText(part, run.takesPastes))
  await Promise.all([sleep(times.enterAfterMs), lineChanges(session, lineBefore, times.pasteReadMs)])
  if ((await readActivity(session, composed.text)) === 'asking' || !session.takesInput) return 'dropped'

  const isCommand = isCommandPrompt(composed.text)
  const typedLine = await readLine(session)
  run.sentPrompt = isCommand ? undefined : prompt
  writeOwnInput(session, '\r')
  run.enterRead = lineChanges(session, typedLine, times.enterReadMs)
  if (!isCommand) resetInputLine(session)
  composed.written()
  return 'submitted'
}
