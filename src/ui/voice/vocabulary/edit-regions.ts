import { comparisonKey, joinKeys, type WordToken } from './tokens.ts'

/** The Levenshtein distance: how many characters have to change. */
export function editDistance(one: string, other: string): number {
  const [a, b] = [Array.from(comparisonKey(one)), Array.from(comparisonKey(other))]
  if (a.length === 0 || b.length === 0) return a.length + b.length
  let above = Uint32Array.from({ length: b.length + 1 }, (_, column) => column)
  let row = new Uint32Array(b.length + 1)
  for (let line = 1; line <= a.length; line++) {
    row[0] = line
    for (let column = 1; column <= b.length; column++) {
      const changed = above[column - 1]! + (a[line - 1] === b[column - 1] ? 0 : 1)
      row[column] = Math.min(changed, above[column]! + 1, row[column - 1]! + 1)
    }
    ;[above, row] = [row, above]
  }
  return above[b.length]!
}

/** The share of characters that differ, without spaces: 0 for equal texts. */
export function differenceOf(one: string, other: string): number {
  const [a, b] = [one.replaceAll(' ', ''), other.replaceAll(' ', '')]
  return editDistance(a, b) / Math.max(Array.from(a).length, Array.from(b).length, 1)
}

/** The positions at which both lists have the same word. */
export type Anchor = readonly [heard: number, written: number]

/** The longest common sequence of words. */
export function alignTokens(heard: readonly WordToken[], written: readonly WordToken[]): Anchor[] {
  const width = written.length + 1
  const lengths = new Uint32Array((heard.length + 1) * width)
  for (let i = heard.length - 1; i >= 0; i--) {
    for (let j = written.length - 1; j >= 0; j--) {
      lengths[i * width + j] =
        heard[i]!.key === written[j]!.key
          ? lengths[(i + 1) * width + j + 1]! + 1
          : Math.max(lengths[(i + 1) * width + j]!, lengths[i * width + j + 1]!)
    }
  }
  const anchors: Anchor[] = []
  for (let i = 0, j = 0; i < heard.length && j < written.length;) {
    if (heard[i]!.key === written[j]!.key) anchors.push([i++, j++])
    else if (lengths[(i + 1) * width + j]! >= lengths[i * width + j + 1]!) i++
    else j++
  }
  return anchors
}

export interface EditRegion {
  heard: readonly WordToken[]
  written: readonly WordToken[]
  /** The region lies at the start or end of what was heard, so unchanged words limit it on one side only. */
  edge: boolean
}

/** What was written in place of what was heard, between the words that stayed. */
export function splitEditRegions(
  heard: readonly WordToken[],
  written: readonly WordToken[],
  anchors: readonly Anchor[],
): EditRegion[] {
  const [first, last] = [anchors[0], anchors.at(-1)]
  if (!first || !last) return []
  const [h0, w0] = first
  const [h1, w1] = last
  const lead = heard.slice(0, h0)
  const tail = heard.slice(h1 + 1)
  const leadStart = Math.max(0, w0 - lead.length)
  const tailEnd = Math.min(written.length, w1 + 1 + tail.length)
  const regions: EditRegion[] = [
    {
      heard: lead,
      written: trimWindow(lead, written.slice(leadStart, w0), written[leadStart - 1], 'end'),
      edge: lead.length > 0,
    },
    ...anchors.slice(1).map(([h, w], index) => {
      const [beforeHeard, beforeWritten] = anchors[index]!
      return { heard: heard.slice(beforeHeard + 1, h), written: written.slice(beforeWritten + 1, w), edge: false }
    }),
    {
      heard: tail,
      written: trimWindow(tail, written.slice(w1 + 1, tailEnd), written[tailEnd], 'start'),
      edge: tail.length > 0,
    },
  ]
  return regions.filter((region) => region.heard.length + region.written.length > 0)
}

/**
 * Cuts a region at the edge of what was heard to the words that fit best, counted from the unchanged word: the rest was
 * typed beside the dictated text. Answers nothing when even the word `outside` the window would fit, because then
 * nobody can tell what replaced what.
 */
function trimWindow(
  heard: readonly WordToken[],
  window: readonly WordToken[],
  outside: WordToken | undefined,
  near: 'start' | 'end',
): readonly WordToken[] {
  if (heard.length === 0) return []
  const take = (tokens: readonly WordToken[], count: number) =>
    near === 'start' ? tokens.slice(0, count) : tokens.slice(tokens.length - count)
  const whole = outside ? (near === 'start' ? [...window, outside] : [outside, ...window]) : window
  let best: { tokens: readonly WordToken[]; difference: number } = { tokens: [], difference: 1 }
  for (let count = 1; count <= whole.length; count++) {
    const tokens = take(whole, count)
    const difference = differenceOf(joinKeys(heard), joinKeys(tokens))
    if (difference < best.difference) best = { tokens, difference }
  }
  return best.tokens.length > window.length ? [] : best.tokens
}
