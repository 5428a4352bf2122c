import type { ListEntry } from '../rows/entries/list-entries.ts'
import { entrySearchText } from './entry-text.ts'
import { needleOf } from './fold-text.ts'

export interface TranscriptSearchMatch {
  /** The index of the row in the list. */
  itemIndex: number
  itemId: string
  /** The id of the section that contains the match. */
  openId: string
  /** How many matches come before it in that section. */
  occurrence: number
}

export interface TranscriptSearchResult {
  matches: readonly TranscriptSearchMatch[]
  /** How many matches come before the first of these. */
  before: number
  /** There are further matches after the last of these. */
  truncated: boolean
}

export const maxMatches = 1000

const nothing: TranscriptSearchResult = { matches: [], before: 0, truncated: false }

/** The place from which somebody searches: a row, or a match in it. */
export type SearchOrigin = Pick<TranscriptSearchMatch, 'itemIndex'> & Partial<TranscriptSearchMatch>

/** Finds the matches in the loaded conversation, in order. When there are too many, those around `from` are kept. */
export function searchTranscript(
  entries: readonly (ListEntry | undefined)[],
  query: string,
  folder?: string,
  from: SearchOrigin = { itemIndex: 0 },
): TranscriptSearchResult {
  const needle = needleOf(query)
  if (needle === '') return nothing
  const matches: TranscriptSearchMatch[] = []
  let dropped = 0
  /** The index of the first match at or after `from`. */
  let origin: number | undefined
  const answer = (): TranscriptSearchResult => {
    const last = Math.max(0, matches.length - maxMatches)
    const first = Math.min(last, Math.max(0, (origin ?? matches.length) - maxMatches / 2))
    return { matches: matches.slice(first, first + maxMatches), before: dropped + first, truncated: first < last }
  }
  for (const [itemIndex, entry] of entries.entries()) {
    if (!entry) continue
    for (const { openId, text, exact } of entrySearchText(entry, folder)) {
      let place = text.indexOf(needle)
      if (place === -1) continue
      const shown = exact?.() ?? text
      if (exact) place = shown.indexOf(needle)
      for (let occurrence = 0; place !== -1; occurrence++) {
        const match = { itemIndex, itemId: entry.id, openId, occurrence }
        if (isBehind(match, from)) origin ??= matches.length
        matches.push(match)
        if (origin !== undefined && matches.length > origin + maxMatches) return answer()
        if (origin === undefined && matches.length === 2 * maxMatches) dropped += matches.splice(0, maxMatches).length
        place = shown.indexOf(needle, place + needle.length)
      }
    }
  }
  return answer()
}

const isBehind = (match: TranscriptSearchMatch, from: SearchOrigin) =>
  match.itemIndex > from.itemIndex ||
  (match.itemIndex === from.itemIndex &&
    (from.openId === undefined || (match.openId === from.openId && match.occurrence >= (from.occurrence ?? 0))))
