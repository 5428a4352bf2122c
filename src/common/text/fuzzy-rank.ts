import { foldLetters } from './fold-letters.ts'
import { needleOf, scoreExact, scoreFast, type FuzzyScore } from './fuzzy-score.ts'
import { createTypedFilter } from './typed-filter.ts'

export interface RankedItem<Item> extends FuzzyScore {
  item: Item
}

interface FuzzyRankOptions<Item> {
  limit?: number
  /** Among equal scores the lower one comes first; without it, the order of the items holds. */
  tieBreak?: (item: Item) => number
}

/** The best matches of a short list, the best first. For tens of thousands of texts there is `FuzzyTopK`. */
export const fuzzyRank = <Item>(
  query: string,
  items: readonly Item[],
  textOf: (item: Item) => string,
  options?: FuzzyRankOptions<Item>,
): RankedItem<Item>[] =>
  bestOf(
    items.flatMap((item) => {
      const match = scoreExact(query, textOf(item))
      return match ? [{ ...match, item }] : []
    }),
    options,
  )

function bestOf<Item, Match extends { item: Item; score: number }>(
  matches: readonly Match[],
  { limit = 100, tieBreak }: FuzzyRankOptions<Item> = {},
): Match[] {
  if (!tieBreak) return matches.toSorted((a, b) => b.score - a.score).slice(0, limit)
  return matches
    .map((match) => ({ match, tie: tieBreak(match.item) }))
    .sort((a, b) => b.match.score - a.match.score || a.tie - b.tie)
    .slice(0, limit)
    .map(({ match }) => match)
}

const filterTyped = createTypedFilter()

/** `fuzzyRank` for a list that stays the same while somebody types, and is always looked through by the same texts. */
export function fuzzyRankTyped<Item extends object>(
  query: string,
  items: readonly Item[],
  textOf: (item: Item) => string,
  options?: FuzzyRankOptions<Item>,
): RankedItem<Item>[] {
  const needle = needleOf(query)
  // Nothing matches a blank query, though everything begins with it.
  if (needle === '') return []
  const matches: { item: Item; score: number }[] = []
  filterTyped(items, needle, (item) => {
    const text = textOf(item)
    const score = scoreFast(query, needle, text, foldLetters(text))
    if (typeof score !== 'number') return false
    matches.push({ item, score })
    return true
  })
  return bestOf(matches, options).map(({ item, score }) => ({
    item,
    score,
    // Most matches are only counted, and where a text matched takes longer to find out than how well.
    get indices() {
      return scoreExact(query, textOf(item))?.indices ?? []
    },
  }))
}
