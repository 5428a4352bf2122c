import { useRef } from 'react'

/**
 * For a dialog that asks for a secret, and may be withdrawn while somebody types. The rest must not land in the page below,
 * which may send it to an agent.
 */
export function useUnsentSecret() {
  const isTyping = useRef(false)
  return {
    noteTyped: (value: string): void => void (isTyping.current = value !== ''),
    noteSent: (): void => void (isTyping.current = false),
    /** For the dialog's content. */
    onCloseAutoFocus(this: void, event: Event): void {
      if (isTyping.current) event.preventDefault()
    },
  }
}
