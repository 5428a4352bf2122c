import { useCallback, useEffect, useRef, useState } from 'react'

const flashMs = 1200

/** A flag that is up for a moment after each `flash()`. */
export function useFlashFlag(): [isFlashing: boolean, flash: () => void] {
  const [isFlashing, setFlashing] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const flash = useCallback(() => {
    clearTimeout(timer.current)
    setFlashing(true)
    timer.current = setTimeout(() => setFlashing(false), flashMs)
  }, [])
  return [isFlashing, flash]
}
