import { createContext } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import type { ScrollControls } from '../scroll-controls.ts'

/** Lends the controls of a view the list that they move. */
export interface ScrollTarget {
  bind(scroller: ScrollControls): () => void
}

export const ScrollTargetContext = createContext<ScrollTarget | null>(null)

/** Controls that are there before the list, and outlive it. */
export function createScrollControls(): ScrollControls & ScrollTarget {
  let scroller: ScrollControls | null = null
  let stopListening = () => {}
  const listeners = new ListenerSet<void>()
  const tell = () => listeners.call()
  return {
    bind(next) {
      scroller = next
      stopListening()
      stopListening = next.onAtEndChanged(tell)
      tell()
      return () => {
        if (scroller !== next) return
        stopListening()
        scroller = null
        tell()
      }
    },
    holdFirstVisibleRow: () => scroller?.holdFirstVisibleRow() ?? (() => {}),
    getScrollNode: () => scroller?.getScrollNode() ?? null,
    scrollToIndex: (index, viewOffset) => scroller?.scrollToIndex(index, viewOffset),
    scrollToBottom: () => scroller?.scrollToBottom(),
    isAtEnd: () => scroller?.isAtEnd() ?? true,
    onAtEndChanged: listeners.add,
  }
}
