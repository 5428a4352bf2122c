import { needleOf, scoreExact, type FuzzyScore } from './fuzzy-score.ts'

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
): RankedItem<Item>[] => bestOf(matchAll(query, items, textOf), options)

function matchAll<Item>(query: string, items: readonly Item[], textOf: (item: Item) => string): RankedItem<Item>[] {
  return items.flatMap((item) => {
    const match = scoreExact(query, textOf(item))
    return match ? [{ ...match, item }] : []
  })
}

function bestOf<Item>(
  matches: readonly RankedItem<Item>[],
  { limit = 100, tieBreak }: FuzzyRankOptions<Item> = {},
): RankedItem<Item>[] {
  if (!tieBreak) return matches.toSorted((a, b) => b.score - a.score).slice(0, limit)
  return matches
    .map((match) => ({ match, tie: tieBreak(match.item) }))
    .sort((a, b) => b.match.score - a.match.score || a.tie - b.tie)
    .slice(0, limit)
    .map(({ match }) => match)
}

/** By list, what its last query left of it. */
const narrowed = new WeakMap<readonly unknown[], { needle: string; items: readonly unknown[] }>()

/**
 * `fuzzyRank` for a list that stays the same while somebody types, and is always looked through by the same texts: what
 * didn't match the beginning of a query can't match the whole.
 */
export function fuzzyRankTyped<Item extends object>(
  query: string,
  items: readonly Item[],
  textOf: (item: Item) => string,
  options?: FuzzyRankOptions<Item>,
): RankedItem<Item>[] {
  const needle = needleOf(query)
  const last = narrowed.get(items)
  // Nothing matches a blank query, though everything begins with it.
  const left = last?.needle && needle.startsWith(last.needle) ? (last.items as readonly Item[]) : items
  const matches = matchAll(query, left, textOf)
  narrowed.set(items, { needle, items: matches.map(({ item }) => item) })
  return bestOf(matches, options)
}
