import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { PromptAttachment } from '#common/session/attachments.ts'
import { validateAttachments } from '#backend/storage/attachments/attachment-records.ts'
import { mayBeAsking, readActivity } from '../activity/program-activity.ts'
import { commitTerminalState } from '../states/commit.ts'
import { armInterruptGrace } from '../states/turns.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { addAttachmentsToTask, attachmentParts } from './attachments.ts'
import { escapeKey, writeOwnInput } from './input-line.ts'
import type { PromptPayload } from './retained-prompt.ts'
import { atRest, dropRetainedPrompt, retainPrompt } from './staged-prompt.ts'
import { releaseStartGate } from './start-gate.ts'
import { toTypedText } from './typed-text.ts'

/** What pages put on a program's input line for the person, and the keys that pages press for them. */

export async function attachToTerminal(session: TerminalSession, attachments: PromptAttachment[]): Promise<boolean> {
  const { id: sessionId, services } = session
  const { db, logger } = services
  if (attachments.length === 0) return false
  try {
    validateAttachments(attachments)
  } catch (err) {
    logger.warn('attachToTerminal: attachment validation failed', { sessionId, count: attachments.length, err })
    return false
  }
  await db.deferTaskRowChanges(async () => addAttachmentsToTask(session, attachments))
  const isPasted = await pasteIntoTerminal(session, { prompt: '', attachments })
  if (!isPasted) logger.warn('attachToTerminal: paste failed', { sessionId })
  return isPasted
}

/** Puts a text on the input line without submitting it. While the program starts, the text is staged. */
export async function pasteIntoTerminal(session: TerminalSession, payload: PromptPayload): Promise<boolean> {
  const { inputQueue } = session.run
  if (!session.takesInput) return false
  if (inputQueue.isOpen) return (await inputQueue.enqueue(() => paste(session, payload))) ?? false
  stageTerminalPaste(session, payload)
  return true
}

function stageTerminalPaste(session: TerminalSession, payload: PromptPayload): void {
  const { id: sessionId, retainedPrompt: before, run, services } = session
  const warn = (err: unknown) => services.logger.warn('a staged terminal paste was not typed', { sessionId, err })
  if (before && !before.pasteOnly) return void pasteBehindPrompt(session, payload).catch(warn)

  if (before?.writeTag) run.inputQueue.cancelTagged(before.writeTag)
  const retained = retainPrompt(session, {
    payload: {
      prompt: (before?.payload.prompt ?? '') + payload.prompt,
      attachments: [...(before?.payload.attachments ?? []), ...(payload.attachments ?? [])],
    },
    state: { status: 'waiting_for_user', reason: 'readiness_unverified' },
    pasteOnly: true,
    senders: [],
    reviewItems: [],
    writeTag: `staged-${randomUUID()}`,
  })
  const type = async () => {
    retained.submitting = true
    const isPasted = await paste(session, retained.payload)
    if (!session.isCurrent || session.retainedPrompt !== retained) return
    if (isPasted) dropRetainedPrompt(session)
    else retainPrompt(session, atRest(retained))
    commitTerminalState(session)
  }
  run.inputQueue.enqueue(type, retained.writeTag).catch(warn)
  commitTerminalState(session)
}

/**
 * Pastes a text behind a prompt that is being typed. The person was told that it waits, so what the program never takes
 * is offered to them again.
 */
async function pasteBehindPrompt(session: TerminalSession, payload: PromptPayload): Promise<void> {
  const { id, run, services } = session
  if (await run.inputQueue.enqueue(() => paste(session, payload))) return
  const { prompt: text, ...files } = payload
  services.submissions.save(id, { attemptId: randomUUID(), text, ...files, outcome: 'rejected' })
}

export async function pasteStagedInput(session: TerminalSession, payload: PromptPayload): Promise<boolean> {
  if (!session.retainedPrompt?.submitting) return false
  releaseStartGate(session)
  return pasteIntoTerminal(session, payload)
}

async function paste(session: TerminalSession, { prompt, attachments }: PromptPayload): Promise<boolean> {
  const { id: sessionId, run, services } = session
  const files = await attachmentParts(session, attachments).catch((err: unknown) =>
    services.logger.warn('attachToTerminal: attachment copy failed', { sessionId, err }),
  )
  // What the person has typed since the last prompt still waits, and comes first.
  await run.keysReleased
  if (!files || mayBeAsking(await readActivity(session)) || !session.takesInput) return false
  // Right behind a word, the program would take a file's name for a part of it, and not read the file.
  const space = files.length > 0 && run.draftLine.dirty ? ' ' : ''
  for (const part of [space, ...files, prompt].filter(Boolean)) {
    writeOwnInput(session, toTypedText(part, run.takesPastes))
  }
  return true
}

/** Presses Enter on what stands on the line. Never in a dialog, where it would choose an answer. */
export async function submitTerminalInput(session: TerminalSession): Promise<boolean> {
  const { run, services } = session
  if (!session.takesInput || !run.inputQueue.isOpen) return false
  const isSubmitted = await run.inputQueue.enqueue(async () => {
    await run.keysReleased
    await sleep(services.times.enterAfterMs)
    if (mayBeAsking(await readActivity(session)) || !session.takesInput) return false
    writeOwnInput(session, '\r')
    return true
  })
  return isSubmitted ?? false
}

const maxScreenLines = 1000

export async function interruptTurn(session: TerminalSession): Promise<void> {
  const { run, services, adapter } = session
  const { terminalStopClick } = adapter
  const [first = escapeKey, ...others] = adapter.terminalInterruptKeys ?? []
  // At rest the same keys open menus, or end the program.
  const mayInterrupt = () => session.takesInput && session.state === 'running'
  const press = (key: string) => {
    writeOwnInput(session, key)
    armInterruptGrace(session)
    return sleep(services.times.afterInterruptMs)
  }
  const click = async (findButton: NonNullable<typeof terminalStopClick>) => {
    const { lines } = await services.terminals.readTerminalLines(session.terminalId, { lines: maxScreenLines })
    if (!mayInterrupt()) return
    const button = findButton(lines)
    // Without one, its silence will tell that it rests already.
    if (!button) return armInterruptGrace(session)
    run.draftFromEscape ||= !run.draftLine.dirty
    await press(button)
  }
  if (!mayInterrupt()) return
  const pressed = terminalStopClick ? undefined : press(first)
  const finish = async () => {
    if (terminalStopClick) return click(terminalStopClick)
    await pressed
    for (const key of others) if (mayInterrupt()) await press(key)
    if (others.length > 0) pressAgainWhileAtWork(session, mayInterrupt)
  }
  await (run.inputQueue.isOpen ? run.inputQueue.enqueue(finish) : finish())
}

/**
 * After this many looks in a row that find new output, the program is still at work, and doesn't just draw how it has
 * stopped.
 */
const looksAtWork = 3

/**
 * Presses the interrupt keys again until the program has stopped. Several keys stop nothing when a busy machine hands
 * them over at once, or too far apart.
 */
function pressAgainWhileAtWork(session: TerminalSession, mayInterrupt: () => boolean, looks = 0): void {
  const { run, services } = session
  const { interruptLookMs } = services.times
  run.timers.set('interrupt-again', interruptLookMs, () => {
    if (!mayInterrupt() || run.interruptArmedAt === undefined) return
    if (looks === looksAtWork) return interruptTurn(session)
    const hasDrawn = Date.now() - run.lastOutputAt < interruptLookMs
    pressAgainWhileAtWork(session, mayInterrupt, hasDrawn ? looks + 1 : 0)
  })
}
