import { createContext } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import type { ScrollControls } from '../scroll-controls.ts'
import type { TranscriptScroller } from './transcript-scroller.ts'

/** Connects the scroll controls of a view with its list. */
export interface ScrollTarget {
  bind(scroller: TranscriptScroller): () => void
  /** How many pixels higher the new list stands than the one that it replaces, whose banner may be gone. */
  takeRise(): number
}

export const ScrollTargetContext = createContext<ScrollTarget | null>(null)

/** Creates scroll controls that exist before the list, and outlive it. */
export function createScrollControls(): ScrollControls & ScrollTarget {
  let scroller: ScrollControls | null = null
  let stopListening = () => {}
  let pageTopBefore: number | null = null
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
        pageTopBefore = next.lastPageTop()
        scroller = null
        tell()
      }
    },
    takeRise() {
      const [before, now] = [pageTopBefore, scroller?.getScrollNode()?.getBoundingClientRect().top]
      pageTopBefore = null
      return before === null || now === undefined ? 0 : before - now
    },
    holdFirstVisibleRow: () => scroller?.holdFirstVisibleRow() ?? (() => {}),
    getScrollNode: () => scroller?.getScrollNode() ?? null,
    scrollToIndex: (index, viewOffset) => scroller?.scrollToIndex(index, viewOffset),
    scrollToBottom: () => scroller?.scrollToBottom(),
    leaveFor: (position) => scroller?.leaveFor(position),
    isAtEnd: () => scroller?.isAtEnd() ?? true,
    onAtEndChanged: listeners.add,
  }
}
