import { useCallback, useEffect, useRef } from 'react'

/** For what ends later: the function tells whether the component is still there. */
export function useIsMounted(): () => boolean {
  const isMounted = useRef(false)
  useEffect(() => {
    isMounted.current = true
    return () => void (isMounted.current = false)
  }, [])
  return useCallback(() => isMounted.current, [])
}
