import { useEffect, useRef, useState } from 'react'

const suppressionMs = 350

/** For a moment after `suppress`, a pointer that happens to rest on the trigger opens no card. */
export function useHoverSuppression(): { suppressed: boolean; suppress: () => void } {
  const [suppressed, setSuppressed] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  return {
    suppressed,
    suppress() {
      clearTimeout(timer.current)
      setSuppressed(true)
      timer.current = setTimeout(() => setSuppressed(false), suppressionMs)
    },
  }
}
