import { useEffect, useEffectEvent } from 'react'
import { useIsMounted } from './use-is-mounted.ts'

/** Runs once the component has gone for good: React may take one away and bring it back at once. */
export function useWhenGone(callback: () => void): void {
  const run = useEffectEvent(callback)
  const isMounted = useIsMounted()
  useEffect(() => () => void setTimeout(() => !isMounted() && run()), [isMounted])
}
