import { useInsertionEffect, useRef, type RefObject } from 'react'

/** What the last drawing had, for code that outlives drawings and runs between them. */
export function useLatest<Value>(value: Value): Readonly<RefObject<Value>> {
  const latest = useRef(value)
  useInsertionEffect(() => void (latest.current = value))
  return latest
}
