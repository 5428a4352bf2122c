import { useEffect, useRef, useState, type ReactNode } from 'react'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'

/** Speaks from inside a dialog: while it is open, screen readers hear nothing of the rest of the page. */
export function useLiveAnnouncer(): { announce: (text: string) => void; region: ReactNode } {
  const [spoken, speak] = useState('')
  const frame = useRef(0)
  useEffect(() => () => cancelAnimationFrame(frame.current), [])
  return {
    announce(text) {
      cancelAnimationFrame(frame.current)
      if (text !== spoken) return speak(text)
      // The same text is only read again after it was gone.
      speak('')
      frame.current = requestAnimationFrame(() => speak(text))
    },
    region: <VisuallyHidden role="status">{spoken}</VisuallyHidden>,
  }
}
