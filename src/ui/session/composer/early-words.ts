import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'

const modifierKey = /^(Alt|AltGraph|CapsLock|Control|Dead|Meta|Shift)$/
const nothing = { taskId: '', text: '' }

let held = nothing
let listening = new AbortController()

/**
 * Whoever has started a task may write on before its session has a composer. What they type is kept for that, until they
 * turn to something else.
 */
export function holdEarlyWords(taskId: string): void {
  dropEarlyWords()
  held = { taskId, text: '' }
  listening = new AbortController()
  const startedIn = document.activeElement
  function take(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, altKey } = event
    if (modifierKey.test(key)) return
    const isHere = isFocusLost() || document.activeElement === startedIn
    const isWriting = key.length === 1 || key === 'Enter' || key === 'Backspace'
    if (!isHere || !isWriting || ctrlKey || metaKey || altKey) return dropEarlyWords()
    event.preventDefault()
    event.stopImmediatePropagation()
    const text = key === 'Backspace' ? held.text.slice(0, -1) : held.text + (key === 'Enter' ? '\n' : key)
    // The key that has started the task may still be held down.
    held = { taskId, text: text.trimStart() }
  }
  const options = { capture: true, signal: listening.signal }
  window.addEventListener('keydown', take, options)
  window.addEventListener('pointerdown', dropEarlyWords, options)
}

export function dropEarlyWords(): void {
  listening.abort()
  held = nothing
}

/** For the composer of a session that is there now. */
export function takeEarlyWords(taskId: string): string {
  if (taskId !== held.taskId) return ''
  const { text } = held
  dropEarlyWords()
  return text
}
