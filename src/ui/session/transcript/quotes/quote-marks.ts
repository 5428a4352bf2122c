/*
 * Connects the prompt's quotes with the transcript: it locates them in the entries, paints them in
 * the rows and scrolls to one on request. `located`, `ranges` and the index given to `showQuote`
 * all follow the order of the quotes, with null for one that isn't found.
 */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type RefObject } from 'react'
import type { PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { revealInTranscript } from '../find/reveal.ts'
import type { ListEntry } from '../rows/entries/list-entries.ts'
import { useScrollControls } from '../rows/scroll-controls.ts'
import { useRowPaint } from '../search/use-row-paint.ts'
import { applyQuoteHighlights, liveRangeOf } from './quote-highlights.ts'
import { locateQuotes, quoteKey, useQuoteLocations, type LocatedQuote } from './quote-locations.ts'
import { useQuotesInPrompt } from './quotes-in-prompt.ts'

/**
 * One shared array, so new entries don't cause a repaint while nothing is quoted.
 */
const none: readonly LocatedQuote[] = []

/** Highlights the passages that the prompt quotes, and scrolls to each on demand. */
export function useQuoteMarks(
  root: RefObject<HTMLElement | null>,
  {
    entries,
    draft,
    folder,
  }: {
    entries: readonly ListEntry[]
    draft: PromptDraft | undefined
    /** The session's folder, as for the search. */
    folder: string | undefined
  },
) {
  const controls = useScrollControls()
  const quotes = useQuotesInPrompt(draft)
  const { records, remember, prune } = useQuoteLocations()
  const located = useMemo(
    () => (quotes.length === 0 ? none : locateQuotes(quotes, records, entries, folder)),
    [quotes, records, entries, folder],
  )
  useEffect(() => prune(quotes.map(quoteKey)), [quotes, prune])

  const ranges = useRef<readonly (StaticRange | null)[]>([])
  const paint = useCallback(
    (element: HTMLElement) => void (ranges.current = applyQuoteHighlights(element, located)),
    [located],
  )
  useRowPaint(root, located.length > 0 ? paint : null)
  const isQuoting = located.length > 0
  // Clears the paint when the last quote goes or the view unmounts. It depends on `isQuoting` and
  // not on `located`, so an edited quote doesn't clear the others first.
  useLayoutEffect(() => {
    const element = root.current
    return isQuoting && element ? () => void applyQuoteHighlights(element, none) : undefined
  }, [root, isQuoting])

  const [shown, setShown] = useState<{ index: number; openId: string } | null>(null)
  const latest = useRef(located)
  // Must stand before the effect that reveals, which reads `latest`.
  useLayoutEffect(() => {
    latest.current = located
  })
  useLayoutEffect(() => {
    if (!shown) return
    return revealInTranscript(controls, {
      readIndex: () => latest.current[shown.index]?.itemIndex ?? -1,
      find: () => liveRangeOf(ranges.current[shown.index]),
    })
  }, [controls, shown])
  const showQuote = useCallback((index: number) => {
    const quote = latest.current[index]
    // A new object each time, so asking for the same quote again scrolls again.
    if (quote) setShown({ index, openId: quote.openId })
  }, [])
  return { remember, showQuote, openId: shown?.openId ?? null }
}
