import { foldLetters } from './fold-letters.ts'

// Whole numbers, so that the exact scorer, the fast one and the bound agree to the last digit.
export const fuzzyWeights = {
  leadingGap: -1,
  innerGap: -3,
  trailingGap: -1,
  consecutive: 240,
  afterSeparator: 170,
  afterWordBreak: 140,
  capitalAfterLowerCase: 120,
  afterDot: 100,
  inName: 50,
  slack: 1,
} as const

const maxTextLength = 1024

export interface FuzzyScore {
  score: number
  /** For each character of the needle, the position in the text that it matched. */
  indices: number[]
}

/** The text matches, but cannot reach the floor that was given. */
export const belowFloor = Symbol('belowFloor')

/** Blanks only part the words of a query, and either slash stands for a separator. */
export const needleOf = (query: string): string => foldLetters(query.replace(/\s+/g, '').replaceAll('\\', '/'))

const nameStartOf = (text: string): number => text.lastIndexOf('/') + 1

function bonusAt(text: string, at: number, nameStart: number): number {
  const nameBonus = at >= nameStart ? fuzzyWeights.inName : 0
  const before = at === 0 ? '/' : text[at - 1]!
  if (before === '/') return nameBonus + fuzzyWeights.afterSeparator
  if (before === '-' || before === '_' || before === ' ') return nameBonus + fuzzyWeights.afterWordBreak
  if (before === '.') return nameBonus + fuzzyWeights.afterDot
  const here = text[at]!
  const startsWord = before >= 'a' && before <= 'z' && here >= 'A' && here <= 'Z'
  return startsWord ? nameBonus + fuzzyWeights.capitalAfterLowerCase : nameBonus
}

/**
 * The scores of one character of the needle: for each text position that of matching it exactly there, and the best so
 * far.
 */
interface Row {
  exact: Float64Array
  best: Float64Array
}

const createRow = (length: number): Row => ({ exact: new Float64Array(length), best: new Float64Array(length) })

// Reused between calls: a search scores tens of thousands of texts for every key that is typed.
const scratchRows = [createRow(maxTextLength), createRow(maxTextLength)] as const
const earliest = new Int32Array(maxTextLength)
const latest = new Int32Array(maxTextLength)

/** Fills `earliest`; false when the text does not match. */
function findEarliest(needle: string, lowered: string): boolean {
  if (needle.length === 0 || needle.length > lowered.length || lowered.length > maxTextLength) return false
  for (let index = 0, from = 0; index < needle.length; index++) {
    const at = lowered.indexOf(needle[index]!, from)
    if (at < 0) return false
    earliest[index] = at
    from = at + 1
  }
  return true
}

/** One step of the dynamic programme, over the positions `from` to `to`. The row before must cover those left of them. */
function fillRow(
  row: Row,
  before: Row | undefined,
  needle: string,
  index: number,
  text: string,
  lowered: string,
  from: number,
  to: number,
): void {
  const wanted = needle.charCodeAt(index)
  const gap = index === needle.length - 1 ? fuzzyWeights.trailingGap : fuzzyWeights.innerGap
  const lastMatch = latest[index]!
  const nameStart = nameStartOf(text)
  let best = -Infinity
  for (let at = from; at <= to; at++) {
    let exact = -Infinity
    if (at <= lastMatch && lowered.charCodeAt(at) === wanted) {
      const bonus = bonusAt(text, at, nameStart)
      exact = before
        ? Math.max(before.best[at - 1]! + bonus, before.exact[at - 1]! + fuzzyWeights.consecutive)
        : at * fuzzyWeights.leadingGap + bonus
    }
    row.exact[at] = exact
    row.best[at] = best = Math.max(exact, best + gap)
  }
}

export function scoreExact(query: string, text: string): FuzzyScore | undefined {
  const needle = needleOf(query)
  const lowered = foldLetters(text)
  if (!findEarliest(needle, lowered)) return undefined

  const end = text.length - 1
  latest.fill(end, 0, needle.length)
  const rows = Array.from({ length: needle.length }, () => createRow(text.length))
  rows.forEach((row, index) => {
    row.exact.fill(-Infinity)
    row.best.fill(-Infinity)
    fillRow(row, rows[index - 1], needle, index, text, lowered, index, end)
  })

  const indices: number[] = []
  let isForced = false
  for (let index = needle.length - 1, at = end; index >= 0; index--, at--) {
    const { exact, best } = rows[index]!
    while (exact[at] === -Infinity || !(isForced || exact[at] === best[at])) at--
    indices.unshift(at)
    isForced = index > 0 && exact[at] === rows[index - 1]!.exact[at - 1]! + fuzzyWeights.consecutive
  }
  return { score: rows.at(-1)!.best[end]!, indices }
}

/** The score of `scoreExact`, without the indices. `lowered` is the text as `foldLetters` leaves it. */
export function scoreFast(
  query: string,
  needle: string,
  text: string,
  lowered: string,
  floor = -Infinity,
): number | typeof belowFloor | undefined {
  if (!findEarliest(needle, lowered)) return undefined
  if (floor > -Infinity && scoreBound(needle, text, lowered, nameStartOf(text)) < floor) return belowFloor

  const last = needle.length - 1
  for (let index = last, from = text.length - 1; index >= 0; index--) {
    latest[index] = lowered.lastIndexOf(needle[index]!, from)
    from = latest[index]! - 1
  }
  let before: Row | undefined
  for (let index = 0; index <= last; index++) {
    const row = scratchRows[index % 2]!
    const to = index === last ? text.length - 1 : latest[index + 1]! - 1
    fillRow(row, before, needle, index, text, lowered, earliest[index]!, to)
    before = row
  }
  return before!.best[text.length - 1]
}

/** No alignment of a matching text scores more. `start` is the position after the last separator. */
export function scoreBound(needle: string, text: string, lowered: string, start: number): number {
  let bound: number = fuzzyWeights.slack
  let lastOccurrence = -1
  for (let index = 0, from = 0; index < needle.length; index++) {
    const wanted = needle[index]!
    const first = lowered.indexOf(wanted, from)
    let gain = -Infinity
    for (let at = first; at >= 0; at = lowered.indexOf(wanted, at + 1)) {
      const bonus = bonusAt(text, at, start)
      if (index === 0) gain = Math.max(gain, at * fuzzyWeights.leadingGap + bonus)
      else gain = Math.max(gain, bonus, lowered[at - 1] === needle[index - 1] ? fuzzyWeights.consecutive : 0)
      lastOccurrence = at
    }
    bound += gain
    from = first + 1
  }
  return bound + (text.length - 1 - lastOccurrence) * fuzzyWeights.trailingGap
}
