/*
 * Collects the best matches of one query while texts are handed in one by one. A text is scored
 * against the current floor, and a score that comes back as a number can be inserted, which may
 * raise the floor for the texts after it. Matched positions are worked out only in the final
 * ranking, for the texts that stayed.
 */
import { type belowFloor, fuzzyWeights, needleOf, scoreExact, scoreFast, type FuzzyScore } from './fuzzy-score.ts'

export interface FuzzyMatch<Item> extends FuzzyScore {
  item: Item
}

interface Rank {
  score: number
  tier: number
  length: number
  index: number
}

const compareRanks = (a: Rank, b: Rank): number =>
  b.score - a.score || a.tier - b.tier || a.length - b.length || a.index - b.index

const largestGain = Math.max(fuzzyWeights.afterSeparator + fuzzyWeights.inName, fuzzyWeights.consecutive)
const largestGapWeight = Math.max(fuzzyWeights.leadingGap, fuzzyWeights.innerGap, fuzzyWeights.trailingGap)

/** The best matches of one query. Among equal scores the lower tier wins, then the shorter text, then the earlier one. */
export class FuzzyTopK<Item> {
  readonly #query: string
  readonly #needle: string
  readonly #limit: number
  readonly #kept: (Rank & { text: string; item: Item })[] = []

  constructor(query: string, limit = 100) {
    this.#query = query
    this.#needle = needleOf(query)
    // NaN, zero and negative limits all become 0, and then nothing is kept.
    this.#limit = Math.max(0, Math.floor(limit) || 0)
  }

  floor(): number {
    // Until the list is full this place is empty, and the floor lets every score through.
    return this.#kept[this.#limit - 1]?.score ?? -Infinity
  }

  score(text: string, lowered: string): number | typeof belowFloor | undefined {
    return scoreFast(this.#query, this.#needle, text, lowered, this.floor())
  }

  /** Whether any text of this length could still be kept. */
  couldKeep(length: number): boolean {
    const matched = this.#needle.length
    // For a needle of 3 and a length of 10 this is 3 * 240 - 7 + 1 = 714, so a floor of 715 rules
    // that length out.
    return matched * largestGain + (length - matched) * largestGapWeight + fuzzyWeights.slack >= this.floor()
  }

  insert(score: number, tier: number, text: string, index: number, item: Item): void {
    // An equal score goes on, as its tier, length or index may still beat the last entry.
    if (this.#limit === 0 || score < this.floor()) return
    const entry = { score, tier, length: text.length, index, text, item }
    let low = 0
    for (let high = this.#kept.length; low < high;) {
      const middle = (low + high) >>> 1
      if (compareRanks(this.#kept[middle]!, entry) <= 0) low = middle + 1
      else high = middle
    }
    this.#kept.splice(low, 0, entry)
    if (this.#kept.length > this.#limit) this.#kept.pop()
  }

  ranked(): FuzzyMatch<Item>[] {
    return this.#kept.flatMap(({ text, item }) => {
      const match = scoreExact(this.#query, text)
      return match ? [{ ...match, item }] : []
    })
  }
}
