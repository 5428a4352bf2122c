import { useEffect } from 'react'
import { catchTyping } from '#ui/components/primitives/layers/catch-typing.ts'
import type { PromptDraft } from './drafts/session-drafts.ts'

/** In place of a task's id, for the terminal that is being started there. */
export const newTerminalOf = (taskId: string | null | undefined): string => `terminal:${taskId}`

/** By task until its session has a composer, and by terminal until that is shown. */
const held = new Map<string, string>()
let listening: { taskId: string; end: AbortController } | undefined

/** Somebody has started a task or a terminal, and has turned to nothing else since. */
export const isWritingOn = (): boolean => listening !== undefined

function stopListening(): void {
  listening?.end.abort()
  listening = undefined
}

/**
 * Whoever has started a task may write on before its session has a composer. What they type until they turn to
 * something else stands there then. A terminal gets it as if it was typed there. `before` was held already. Answers how to
 * end that when they are led elsewhere; what they have typed until then is kept.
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
    // The second one of a double-click on the button that has started the task lands on whatever stands there by now.
    if (event.detail > 1) event.preventDefault()
    else stopListening()
  }
  window.addEventListener('mousedown', press, { capture: true, signal })
  return () => {
    if (listening === listener) stopListening()
  }
}

/** The terminal has started. Another one, which may be shown before it, must not run what was typed for it. */
export function passEarlyWords(startedAs: string, terminalId: string): void {
  const text = held.get(startedAs)
  if (text === undefined) return
  held.delete(startedAs)
  held.set(terminalId, text)
  if (listening?.taskId === startedAs) listening.taskId = terminalId
}

/** For whoever took them, and was gone before they could be typed. */
export const keepEarlyWords = (terminalId: string, text: string): void =>
  void held.set(terminalId, text + readEarlyWords(terminalId))

/** Unlike `takeEarlyWords`, leaves them to their session. */
export const readEarlyWords = (taskId: string): string => held.get(taskId) ?? ''

export function takeEarlyWords(taskId: string): string {
  const text = held.get(taskId)
  if (text === undefined) return ''
  held.delete(taskId)
  if (listening?.taskId === taskId) stopListening()
  return text
}

/** For where the person writes to a session. `isReady`: they can do so now. */
export function useEarlyWords(taskId: string | undefined, draft: PromptDraft, isReady: boolean): void {
  useEffect(() => {
    const early = isReady && taskId !== undefined ? takeEarlyWords(taskId) : ''
    if (early !== '') draft.setText(draft.read().text + early)
  }, [taskId, draft, isReady])
}
