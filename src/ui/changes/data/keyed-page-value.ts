import { useCallback, useSyncExternalStore } from 'react'
import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'

const values = new Map<string, PageValue<unknown>>()
const noValue = createPageValue<unknown>(undefined)

/** A value that all views of the page share, by the place that it belongs to. Without a place there is none. */
export function useKeyedPageValue<Value>(
  scope: string | undefined,
  name: string,
): [Value | undefined, (value: Value | undefined) => void] {
  const shared =
    scope === undefined
      ? noValue
      : values.getOrInsertComputed(JSON.stringify([scope, name]), () => createPageValue<unknown>(undefined))
  const value = useSyncExternalStore(shared.subscribe, shared.read) as Value | undefined
  const set = useCallback(
    (next: Value | undefined) => {
      if (shared !== noValue) shared.set(next)
    },
    [shared],
  )
  return [value, set]
}
