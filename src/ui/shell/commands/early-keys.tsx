import { useEffect, useEffectEvent } from 'react'

interface EarlyKeysProps {
  /** All that was typed so far. */
  onText: (text: string) => void
  onClose: () => void
}

/** Stands in for a field whose code still loads: what is typed by then is meant for it, and not for the page behind. */
export function EarlyKeys({ onText, onClose }: EarlyKeysProps) {
  const report = useEffectEvent(onText)
  const close = useEffectEvent(onClose)
  useEffect(() => {
    let text = ''
    function take(event: KeyboardEvent) {
      const { key, ctrlKey, metaKey, altKey, isComposing } = event
      if (ctrlKey || metaKey || altKey || isComposing) return
      event.preventDefault()
      event.stopImmediatePropagation()
      if (key === 'Escape') return close()
      if (key === 'Backspace') text = text.slice(0, -1)
      else if (key.length === 1) text += key
      report(text)
    }
    window.addEventListener('keydown', take, true)
    return () => window.removeEventListener('keydown', take, true)
  }, [])
  return null
}
