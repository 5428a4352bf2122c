import { isFocusLost } from './focused-element.ts'

const modifierKey = /^(Alt|AltGraph|CapsLock|Control|Dead|Meta|Shift)$/

interface TypingCatch {
  /** Gets what turns the text so far into the one with the next key. */
  type: (change: (text: string) => string) => void
  /** The person has turned to something else. */
  onLeave: () => void
  signal: AbortSignal
}

/** Takes what is typed for something that isn't there yet. */
export function catchTyping({ type, onLeave, signal }: TypingCatch): void {
  const startedIn = document.activeElement
  function take(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, altKey } = event
    if (modifierKey.test(key)) return
    const isHere = isFocusLost() || document.activeElement === startedIn
    const isWriting = key.length === 1 || key === 'Enter' || key === 'Backspace'
    if (!isHere || !isWriting || ctrlKey || metaKey || altKey) return onLeave()
    event.preventDefault()
    event.stopImmediatePropagation()
    type((text) => (key === 'Backspace' ? text.slice(0, -1) : text + (key === 'Enter' ? '\n' : key)))
  }
  window.addEventListener('keydown', take, { capture: true, signal })
}
