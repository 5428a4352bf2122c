import { createContext, use } from 'react'
import type { ScrollPosition } from './list/scroll-view.ts'

/** Moves the transcript of one session view. It does nothing while the view has no transcript. */
export interface ScrollControls {
  /**
   * Keeps the first visible row in place while rows are loaded above or below it, until the answered function was
   * called and the list has settled: `const release = holdFirstVisibleRow(); await load().finally(release)`.
   */
  holdFirstVisibleRow: () => () => void
  /** The element to focus for the transcript: `getScrollNode()?.focus({ preventScroll: true })`. */
  getScrollNode: () => HTMLElement | null
  /** Scrolls to a row by its index in `TranscriptRows.entries`, `viewOffset` pixels below the view's top. */
  scrollToIndex: (index: number, viewOffset?: number) => void
  /** Scrolls to the end, and follows the agent's output again. */
  scrollToBottom: () => void
  /** Call it before the list is replaced by another one, which opens at this position. */
  leaveFor: (position: ScrollPosition) => void
  isAtEnd: () => boolean
  /** Subscribes to changes of `isAtEnd`. */
  onAtEndChanged: (listener: () => void) => () => void
}

export const ScrollControlsContext = createContext<ScrollControls | null>(null)

export function useScrollControls(): ScrollControls {
  const controls = use(ScrollControlsContext)
  if (!controls) throw new Error('Whoever moves a transcript stands in a TranscriptView')
  return controls
}
