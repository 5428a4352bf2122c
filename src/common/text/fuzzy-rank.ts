import { scoreExact, type FuzzyScore } from './fuzzy-score.ts'

export interface RankedItem<Item> extends FuzzyScore {
  item: Item
}

interface FuzzyRankOptions<Item> {
  limit?: number
  /** Among equal scores the lower one comes first; without it, the order of the items holds. */
  tieBreak?: (item: Item) => number
}

/** The best matches of a short list, the best first. For tens of thousands of texts there is `FuzzyTopK`. */
export function fuzzyRank<Item>(
  query: string,
  items: readonly Item[],
  textOf: (item: Item) => string,
  { limit = 100, tieBreak = () => 0 }: FuzzyRankOptions<Item> = {},
): RankedItem<Item>[] {
  return items
    .flatMap((item) => {
      const match = scoreExact(query, textOf(item))
      return match ? [{ ...match, item }] : []
    })
    .toSorted((a, b) => b.score - a.score || tieBreak(a.item) - tieBreak(b.item))
    .slice(0, limit)
}
