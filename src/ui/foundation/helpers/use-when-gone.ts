import { useEffect, useEffectEvent, useRef } from 'react'

/** Runs once the component has gone for good: React may take one away and bring it back at once. */
export function useWhenGone(callback: () => void): void {
  const run = useEffectEvent(callback)
  const isMounted = useRef(false)
  useEffect(() => {
    isMounted.current = true
    return () => {
      isMounted.current = false
      setTimeout(() => !isMounted.current && run())
    }
  }, [])
}
