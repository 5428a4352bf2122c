import { useState } from 'react'

/** Somebody types for the prompt that is open, or still does for one that was withdrawn. */
let isTyping = false

/** Who ends the line, or turns to something, doesn't type for a withdrawn prompt any more. */
function followUntilDone(): void {
  const done = new AbortController()
  const end = (event: Event) => {
    if (event instanceof KeyboardEvent && !['Enter', 'Escape', 'Tab'].includes(event.key)) return
    isTyping = false
    done.abort()
  }
  for (const type of ['pointerdown', 'keydown']) {
    document.addEventListener(type, end, { capture: true, signal: done.signal })
  }
}

/**
 * For a dialog that asks for a secret, and may be withdrawn while somebody types. The rest must not land in the page below,
 * which may send it to an agent, nor in the next prompt, which may send it to another host.
 */
export function useUnsentSecret() {
  const [takesFocus] = useState(() => !isTyping)
  return {
    /** For the secret's field. */
    takesFocus,
    noteTyped: (value: string): void => void (isTyping = value !== ''),
    noteSent: (): void => void (isTyping = false),
    /** Two properties for the dialog's content. */
    layer: {
      onOpenAutoFocus(event: Event): void {
        if (takesFocus || !(event.currentTarget instanceof HTMLElement)) return
        event.preventDefault()
        event.currentTarget.focus()
      },
      onCloseAutoFocus(event: Event): void {
        if (!isTyping) return
        event.preventDefault()
        followUntilDone()
      },
    },
  }
}
