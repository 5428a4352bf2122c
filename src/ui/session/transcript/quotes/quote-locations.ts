import { useCallback, useState } from 'react'
import type { ListEntry } from '../rows/entries/list-entries.ts'
import { entrySearchText, type SearchSegment } from '../search/entry-text.ts'

/** Where a quote was taken from. */
export interface QuoteLocation {
  /** The id of the row, or of a tool call inside of one. */
  messageId: string
  /** The start in the row's text, counted in characters that aren't whitespace; -1 when unknown. */
  start: number
  end: number
}

export type OnQuote = (quote: string, location: QuoteLocation) => void

/** A text without whitespace and case, for comparing quotes: a prompt changes their line breaks and indents. */
export const quoteKey = (quote: string): string => quote.replace(/\s+/g, '').replaceAll('İ', 'i').toLowerCase()

export type QuoteRecords = ReadonlyMap<string, QuoteLocation>

const noRecords: QuoteRecords = new Map()

/** Remembers where the quotes of a prompt come from, while the prompt contains them. */
export function useQuoteLocations() {
  const [records, setRecords] = useState(noRecords)
  return {
    records,
    remember: useCallback((quote: string, location: QuoteLocation) => {
      const key = quoteKey(quote)
      if (key !== '') setRecords((known) => new Map(known).set(key, location))
    }, []),
    prune: useCallback((keys: readonly string[]) => {
      const kept = new Set(keys)
      setRecords((known) => {
        const left = [...known].filter(([key]) => kept.has(key))
        return left.length === known.size ? known : new Map(left)
      })
    }, []),
  }
}

export interface TranscriptQuote extends Pick<QuoteLocation, 'start' | 'end'> {
  /** The id of the row that contains the quote. */
  itemId: string
  quote: string
}

export interface LocatedQuote extends TranscriptQuote {
  itemIndex: number
  /** The id of the section that has to be opened. */
  openId: string
}

/** The comparison keys of texts. All of them are compared with each new row, and most stay the same. */
const segmentKeys = new WeakMap<SearchSegment, string>()
const keyOfSegment = (segment: SearchSegment) => segmentKeys.getOrInsertComputed(segment, ({ text }) => quoteKey(text))

/** Finds the rows of quotes: by their known location, or else by their text. Null for a quote that isn't found. */
export function locateQuotes(
  quotes: readonly string[],
  records: QuoteRecords,
  items: readonly ListEntry[],
  folder?: string,
): (LocatedQuote | null)[] {
  let pieces: { itemIndex: number; openId: string; key: string }[] | undefined
  const findByWords = (key: string) => {
    pieces ??= items.flatMap((item, itemIndex) =>
      entrySearchText(item, folder).map((segment) => ({
        itemIndex,
        openId: segment.openId,
        key: keyOfSegment(segment),
      })),
    )
    return key === '' ? undefined : pieces.find((piece) => piece.key.includes(key))
  }
  return quotes.map((quote) => {
    const key = quoteKey(quote)
    const record = records.get(key)
    const known = record ? items.findIndex((item) => holdsMessage(item, record.messageId)) : -1
    if (record && known !== -1) {
      const { messageId: openId, start, end } = record
      return { itemId: items[known]!.id, itemIndex: known, openId, quote, start, end }
    }
    const found = findByWords(key)
    if (!found) return null
    const { itemIndex, openId } = found
    return { itemId: items[itemIndex]!.id, itemIndex, openId, quote, start: -1, end: -1 }
  })
}

const holdsMessage = (item: ListEntry, messageId: string) =>
  item.id === messageId || (item.type === 'tool_cluster' && item.calls.some(({ id }) => id === messageId))
