import { createContext, use } from 'react'
import type { ScrollPosition } from './list/scroll-view.ts'

/** Moves the transcript of one session view. It does nothing while the view has no transcript. */
export interface ScrollControls {
  /**
   * Keeps the first visible row at its place while rows are loaded above or below it, until the returned function was
   * called and the list has settled: `const release = holdFirstVisibleRow(); await load().finally(release)`.
   */
  holdFirstVisibleRow: () => () => void
  /** To give the transcript the focus: `getScrollNode()?.focus({ preventScroll: true })`. */
  getScrollNode: () => HTMLElement | null
  /** By the row's place in `TranscriptRows.entries`; `viewOffset` pixels below the top of the view. */
  scrollToIndex: (index: number, viewOffset?: number) => void
  /** Also follows the agent's output again. */
  scrollToBottom: () => void
  /** The list is about to give way to another one, which opens here. */
  leaveFor: (position: ScrollPosition) => void
  isAtEnd: () => boolean
  /** Calls with each change of `isAtEnd`. */
  onAtEndChanged: (listener: () => void) => () => void
}

export const ScrollControlsContext = createContext<ScrollControls | null>(null)

export function useScrollControls(): ScrollControls {
  const controls = use(ScrollControlsContext)
  if (!controls) throw new Error('Whoever moves a transcript stands in a TranscriptView')
  return controls
}
