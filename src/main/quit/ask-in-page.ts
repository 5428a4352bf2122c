/*
 * Puts a two-button question to a page over IPC and waits for the index of the chosen button.
 * askInPage sends the question under a random id, expects an acknowledgement within a time limit,
 * then waits for the answer without one. An undefined result means the page did not take the
 * question, and confirmQuit then asks in a native dialog. A result of 0 means yes in both ways of
 * asking.
 */
import { randomUUID } from 'node:crypto'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { HostPromptRequest } from '#contract/desktop-channels/page-prompts.ts'
import type { Ipc, Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { QuitTexts } from './quit-texts.ts'

export type PageQuestion = Omit<HostPromptRequest, 'id' | 'buttons'> & { buttons: readonly string[]; defaultId: number }

export interface AskOptions {
  ipc: Pick<Ipc, 'on'>
  ackTimeoutMs?: number
}

const defaultAckTimeoutMs = 1_500

const canShowQuestions = ({ destroyed, page }: ShellWindow) => !destroyed && !page.crashed && !page.loading

/** Answers the index of the chosen button; nothing when the page did not take the question. */
export function askInPage(
  window: ShellWindow,
  question: PageQuestion,
  { ipc, ackTimeoutMs = defaultAckTimeoutMs }: AskOptions,
): Promise<number | undefined> {
  // Undefined is answered at once here, so the caller falls back without waiting for the timeout.
  if (question.buttons.length !== 2 || !canShowQuestions(window)) return Promise.resolve(undefined)
  const { page } = window
  const id = randomUUID()
  const { promise: answered, resolve } = Promise.withResolvers<number | undefined>()

  // Runs from callbacks alone, after ackTimer and stops below have been assigned. It ends the
  // timer and the listeners together, so a late message finds nobody listening.
  const settle = (index: number | undefined) => {
    clearTimeout(ackTimer)
    for (const stop of stops) stop()
    resolve(index)
  }
  // A page that closes, crashes or navigates away counts as a no, not as a question that wasn't
  // taken, so no dialog follows it.
  const cancel = () => settle(question.cancelId)
  const withdraw = () => {
    if (!window.destroyed) page.send(windowEvents.promptDismiss, id)
    settle(undefined)
  }
  const hear = (channel: string, listener: (value: unknown) => void) =>
    ipc.on(channel, (sender, givenId, value) => sender === page && givenId === id && listener(value))

  // An acknowledgement of true clears this timer, so the person may think for as long as they
  // like.
  const ackTimer = setTimeout(withdraw, ackTimeoutMs)
  const stops = [
    hear(windowEvents.promptAck, (isShown) => (isShown === true ? clearTimeout(ackTimer) : withdraw())),
    hear(windowEvents.promptAnswer, (index) => (typeof index === 'number' ? settle(index) : cancel())),
    window.on('closed', cancel),
    page.on('gone', cancel),
    page.on('startNavigation', (_url, isSameDocument) => !isSameDocument && cancel()),
  ]
  // Sent after the listeners are in place, so that even an immediate reply is heard.
  page.send(windowEvents.promptRequest, { ...question, id })
  return answered
}

/** Asks where the person looks: in the focused page, else in a dialog of the desktop. */
export async function confirmQuit(
  { title, message, detail, confirmLabel, cancelLabel }: QuitTexts,
  fallback: ShellWindow | undefined,
  { shell, ...timing }: { shell: Pick<Shell, 'windows' | 'ipc' | 'dialog'> } & Omit<AskOptions, 'ipc'>,
): Promise<boolean> {
  const window = shell.windows().find(({ focused }) => focused) ?? fallback
  const question = { title, message, detail, buttons: [confirmLabel, cancelLabel], defaultId: 1, cancelId: 1 as const }
  if (window && !window.focused) {
    // A question in a window that is out of sight would make the quit seem to do nothing.
    window.show()
    window.focus()
  }
  const index = window && (await askInPage(window, { ...question, destructive: true }, { ipc: shell.ipc, ...timing }))
  if (index !== undefined) return index === 0
  // The dialog gets no parent when the window is hidden or minimized, since it would be attached
  // to something out of sight.
  const parent = window?.visible && !window.minimized ? window : null
  return (await shell.dialog.message(parent, { ...question, type: 'question' })) === 0
}
