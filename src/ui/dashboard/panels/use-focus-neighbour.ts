import { useEffectEvent, useLayoutEffect, useReducer, useRef } from 'react'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'

interface MarkedKey {
  key: string
  /** Null for the last one. */
  neighbour: string | null
}

/** Whoever removes what has the focus goes on beside it. `mark` names it just before it goes. */
export function useFocusNeighbourAfterRemoval(
  keys: readonly string[],
  focus: (neighbour: string | null, removed: string) => void,
): { mark: (key: string) => void } {
  const marked = useRef<MarkedKey>(undefined)
  const goOn = useEffectEvent(({ key, neighbour }: MarkedKey) => {
    if (isFocusLost()) focus(neighbour, key)
  })
  const [checks, check] = useReducer((count: number) => count + 1, 0)
  useLayoutEffect(() => {
    const { current } = marked
    if (!current || keys.includes(current.key)) return
    marked.current = undefined
    // A hidden element keeps the focus until the page is drawn.
    requestAnimationFrame(() => goOn(current))
  }, [keys, checks])
  return {
    mark(key) {
      const place = keys.indexOf(key)
      marked.current = { key, neighbour: keys[place + 1] ?? keys[place - 1] ?? null }
      check()
    },
  }
}
