const textFields =
  'textarea, [contenteditable]:not([contenteditable="false"]), input:not([type="checkbox"], [type="radio"], [type="range"], [type="button"], [type="submit"], [type="file"])'

/** A terminal's field is empty whatever is typed, so a key press counts for this long. */
const typingPauseMs = 3000

export function createTypingWatch() {
  let lastKey: { target: EventTarget | null; at: number } | undefined
  const noteKey = ({ target }: KeyboardEvent) => void (lastKey = { target, at: performance.now() })
  return {
    attach(): () => void {
      document.addEventListener('keydown', noteKey, true)
      return () => document.removeEventListener('keydown', noteKey, true)
    },
    /** What is typed in the assistant's panel doesn't count: that is where the person asked. */
    isTyping(): boolean {
      const field = document.activeElement
      if (!field?.matches(textFields) || field.closest('[data-assistant-panel]')) return false
      if (lastKey?.target === field && performance.now() - lastKey.at < typingPauseMs) return true
      if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) return field.value !== ''
      // An empty editor holds its placeholder as text.
      return field.textContent !== '' && field.querySelector('.cm-placeholder') === null
    },
  }
}
