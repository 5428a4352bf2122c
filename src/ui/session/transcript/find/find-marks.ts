/*
 * Paints the matches of an open search into the rows and scrolls to the current one. The two
 * halves share a ref: painting stores the range of the current match, and the running reveal reads
 * it again on its frames, so a row that is drawn late is still found. A change of `steps` starts a
 * scroll; a changed match list alone doesn't.
 */
import { useCallback, useLayoutEffect, useRef, type RefObject } from 'react'
import { useScrollControls } from '../rows/scroll-controls.ts'
import { highlightChatSearch } from '../search/highlight-search.ts'
import { useRowPaint } from '../search/use-row-paint.ts'
import { revealInTranscript } from './reveal.ts'
import type { TranscriptFind } from './use-find.ts'

/** Highlights the matches, and scrolls to the current one. */
export function useFindMarks(
  root: RefObject<HTMLElement | null>,
  { isOpen, query, current, steps }: Pick<TranscriptFind, 'isOpen' | 'query' | 'current' | 'steps'>,
): void {
  const controls = useScrollControls()
  const active = useRef<Range | null>(null)
  // Taken apart into plain values, so that a new object for the same match doesn't make a new
  // `paint`.
  const { itemId, openId, occurrence } = current ?? {}
  const paint = useCallback(
    (element: HTMLElement) => {
      const match = itemId === undefined ? null : { itemId, openId: openId!, occurrence: occurrence! }
      active.current = highlightChatSearch(element, query, match)
    },
    [query, itemId, openId, occurrence],
  )
  useRowPaint(root, isOpen ? paint : null)
  useLayoutEffect(() => {
    const element = root.current
    return isOpen && element ? () => void highlightChatSearch(element, '', null) : undefined
  }, [root, isOpen])

  // Written after each render by an effect that stands before the scrolling one, which therefore
  // starts with the new index and follows rows that shift.
  const itemIndex = useRef(-1)
  useLayoutEffect(() => {
    itemIndex.current = current?.itemIndex ?? -1
  })
  useLayoutEffect(() => {
    if (itemIndex.current === -1) return
    return revealInTranscript(controls, {
      readIndex: () => itemIndex.current,
      find: () => active.current,
      readCovered: () => heightOfBar(root.current),
    })
  }, [root, controls, steps])
}

/** The height of the find bar, which covers the top of the conversation. */
export const heightOfBar = (root: HTMLElement | null) => root?.querySelector('search')?.clientHeight ?? 0
