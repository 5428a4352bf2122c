import { useEffect, useRef, useState } from 'react'

/** A level below the first one of a screen. Whoever led there has the focus again after the way back. */
export function useLevelNavigation<Level>(initial: Level | null = null) {
  const [level, setLevel] = useState(initial)
  const [backSteps, countBackStep] = useState(0)
  const opener = useRef<HTMLElement>(null)
  useEffect(() => {
    if (backSteps === 0) return
    if (opener.current?.isConnected) opener.current.focus()
    opener.current = null
  }, [backSteps])
  return {
    level,
    open: (next: Level, element?: HTMLElement | null): void => {
      opener.current = element ?? null
      setLevel(next)
    },
    back: (): void => {
      setLevel(null)
      countBackStep((steps) => steps + 1)
    },
  }
}
