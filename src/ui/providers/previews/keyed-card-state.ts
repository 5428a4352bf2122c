import { useState } from 'react'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

const states = createPageValue<ReadonlyMap<string, object>>(new Map())

/** The state of a card that closes with the pointer: whoever comes back to its `key` finds it as it was. */
export function useKeyedCardState<State extends object>(
  key: string | undefined,
  initial: State,
): [State, (change: Partial<State>) => void] {
  const kept = usePageValue(states)
  const [own, setOwn] = useState(initial)
  const state = key === undefined ? own : ((kept.get(key) as State | undefined) ?? initial)
  return [
    state,
    (change) => {
      const next = { ...state, ...change }
      if (key === undefined) setOwn(next)
      else states.set(new Map(states.read()).set(key, next))
    },
  ]
}
