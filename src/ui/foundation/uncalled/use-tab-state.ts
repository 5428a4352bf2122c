import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'

/** A value that each tab has for itself. A change is written once; going to another tab writes nothing. */
export function useTabState<Tab, Value>(
  tab: Tab,
  read: (tab: Tab) => Value,
  write: (tab: Tab, value: Value) => void,
): [Value, (change: (value: Value) => Value) => void] {
  type Shown = { tab: Tab; value: Value }
  // `changed` outlives a switch, which may come in the same render as the change.
  const [state, setState] = useState<Shown & { changed?: Shown }>(() => ({ tab, value: read(tab) }))
  if (!Object.is(state.tab, tab)) setState({ ...state, tab, value: read(tab) })

  const { changed } = state
  const written = useRef<Shown>(undefined)
  const writeChange = useEffectEvent((change: Shown) => write(change.tab, change.value))
  useEffect(() => {
    if (!changed || written.current === changed) return
    written.current = changed
    writeChange(changed)
  }, [changed])

  const update = useCallback((change: (value: Value) => Value) => {
    setState((held) => {
      const next = { tab: held.tab, value: change(held.value) }
      return { ...next, changed: next }
    })
  }, [])
  return [state.value, update]
}
