import { useEffect, useEffectEvent, useRef } from 'react'

/** For what shows nothing itself: runs once it is mounted, also where effects run twice. */
export function useRunOnce(run: () => Promise<void>): void {
  const hasRun = useRef(false)
  const begin = useEffectEvent(run)
  useEffect(() => {
    if (hasRun.current) return
    hasRun.current = true
    void begin()
  }, [])
}
