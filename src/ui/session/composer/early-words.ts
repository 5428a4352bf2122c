import { useEffect } from 'react'
import { catchTyping } from '#ui/components/primitives/layers/catch-typing.ts'
import type { PromptDraft } from './drafts/session-drafts.ts'

/** The key for words that are typed while a new terminal of the task starts. */
export const newTerminalOf = (taskId: string | null | undefined): string => `terminal:${taskId}`

/**
 * The held words: by task id until the task's session has a composer, and by terminal id until the terminal is shown.
 */
const held = new Map<string, string>()
let listening: { taskId: string; end: AbortController } | undefined

/** Whether somebody has started a task or a terminal, and hasn't turned to anything else since. */
export const isWritingOn = (): boolean => listening !== undefined

function stopListening(): void {
  listening?.end.abort()
  listening = undefined
}

/**
 * Collects what a person types after they have started a task or terminal, until it can take the words or they turn to
 * something else. A composer then shows them; a terminal gets them as typed input. `before` are words that were held
 * already. Call the answered function when the person is led elsewhere; the words are kept.
 */
export function holdEarlyWords(taskId: string, before = ''): () => void {
  stopListening()
  held.set(taskId, before)
  const end = new AbortController()
  const listener = { taskId, end }
  listening = listener
  const { signal } = end
  catchTyping({
    // The key that has started the task may still be held down.
    type: (change) => held.set(listener.taskId, change(held.get(listener.taskId) ?? '').trimStart()),
    onLeave: stopListening,
    signal,
  })
  function press(event: MouseEvent): void {
    // The second press of a double-click on the button that started the task would land on whatever stands there by
    // now.
    if (event.detail > 1) event.preventDefault()
    else stopListening()
  }
  window.addEventListener('mousedown', press, { capture: true, signal })
  return () => {
    if (listening === listener) stopListening()
  }
}

/** Gives the held words to the terminal that was started for them, so that no other terminal runs them. */
export function passEarlyWords(startedAs: string, terminalId: string): void {
  const text = held.get(startedAs)
  if (text === undefined) return
  held.delete(startedAs)
  held.set(terminalId, text)
  if (listening?.taskId === startedAs) listening.taskId = terminalId
}

/** Puts words back that were taken for a terminal whose view ended before they were typed. */
export const keepEarlyWords = (terminalId: string, text: string): void =>
  void held.set(terminalId, text + readEarlyWords(terminalId))

/** Reads the held words without taking them, as `takeEarlyWords` does. */
export const readEarlyWords = (taskId: string): string => held.get(taskId) ?? ''

export function takeEarlyWords(taskId: string): string {
  const text = held.get(taskId)
  if (text === undefined) return ''
  held.delete(taskId)
  if (listening?.taskId === taskId) stopListening()
  return text
}

/** Moves a task's held words into its composer's draft, as soon as `isReady` says that the person can write there. */
export function useEarlyWords(taskId: string | undefined, draft: PromptDraft, isReady: boolean): void {
  useEffect(() => {
    const early = isReady && taskId !== undefined ? takeEarlyWords(taskId) : ''
    if (early !== '') draft.setText(draft.read().text + early)
  }, [taskId, draft, isReady])
}
