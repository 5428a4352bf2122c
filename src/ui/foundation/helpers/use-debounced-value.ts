import { useEffect, useEffectEvent, useState } from 'react'

/**
 * The value as it was when it last stayed the same for so long. `key` tells whether it did, for a record that each
 * render makes anew.
 */
export function useDebouncedValue<Value>(value: Value, pauseMs: number, key: unknown = value): Value {
  const [settled, setSettled] = useState(value)
  const settle = useEffectEvent(() => setSettled(value))
  useEffect(() => {
    const timer = setTimeout(settle, pauseMs)
    return () => clearTimeout(timer)
  }, [key, pauseMs])
  return settled
}
