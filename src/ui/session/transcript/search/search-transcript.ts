import type { ListEntry } from '../rows/entries/list-entries.ts'
import { entrySearchText } from './entry-text.ts'
import { needleOf } from './fold-text.ts'

export interface TranscriptSearchMatch {
  /** The row's place in the list. */
  itemIndex: number
  itemId: string
  /** The section that holds the match. */
  openId: string
  /** How many matches stand before it in that section. */
  occurrence: number
}

export interface TranscriptSearchResult {
  matches: readonly TranscriptSearchMatch[]
  /** There are more than these. */
  truncated: boolean
}

export const maxMatches = 1000

const nothing: TranscriptSearchResult = { matches: [], truncated: false }

/** All places of the loaded conversation where the query stands, from the first row to the last. */
export function searchTranscript(
  entries: readonly (ListEntry | undefined)[],
  query: string,
  folder?: string,
): TranscriptSearchResult {
  const needle = needleOf(query)
  if (needle === '') return nothing
  const matches: TranscriptSearchMatch[] = []
  for (const [itemIndex, entry] of entries.entries()) {
    if (!entry) continue
    for (const { openId, text, exact } of entrySearchText(entry, folder)) {
      let place = text.indexOf(needle)
      if (place === -1) continue
      const shown = exact?.() ?? text
      if (exact) place = shown.indexOf(needle)
      for (let occurrence = 0; place !== -1; occurrence++) {
        if (matches.length === maxMatches) return { matches, truncated: true }
        matches.push({ itemIndex, itemId: entry.id, openId, occurrence })
        place = shown.indexOf(needle, place + needle.length)
      }
    }
  }
  return { matches, truncated: false }
}
