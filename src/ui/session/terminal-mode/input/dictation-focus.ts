export interface DictationFocus {
  /** Stops a running dictation; answers false when there was none. */
  stopDictation: () => boolean
  clearError: () => void
  focusTerminal: () => void
  isVisible: () => boolean
  /** Whether something else, such as a dialog, needs the focus. */
  isFocusHeld: () => boolean
}

/** Returns the focus to the terminal after a dictation. */
export function createDictationFocus({
  stopDictation,
  clearError,
  focusTerminal,
  isVisible,
  isFocusHeld,
}: DictationFocus) {
  let waiting: AbortController | undefined
  const focus = () => {
    if (isVisible()) focusTerminal()
  }
  return {
    settleTerminalDictationFocus(isFromKeyboard: boolean): void {
      if (stopDictation()) return
      clearError()
      if (!isFromKeyboard) return focus()

      // The terminal gets the focus when Escape is up again: the program would take the held key, and stop its turn.
      waiting?.abort()
      const wait = (waiting = new AbortController())
      const options = { capture: true, signal: wait.signal }
      const end = () => {
        wait.abort()
        if (!isFocusHeld()) focus()
      }
      const guard = (event: KeyboardEvent) => {
        if (event.key !== 'Escape') return
        event.preventDefault()
        event.stopPropagation()
      }
      window.addEventListener('keydown', guard, options)
      window.addEventListener('keyup', ({ key }) => key === 'Escape' && end(), options)
      window.addEventListener('blur', end, { signal: wait.signal })
    },
    dispose: () => waiting?.abort(),
  }
}
