import { compareText } from './compare-text.ts'
/** One segment of a path, prepared for many comparisons. */
export interface SegmentKey {
  text: string
  lowered: string
  tokens: (string | number)[]
}

export function segmentKey(text: string): SegmentKey {
  const lowered = text.toLowerCase()
  const tokens = (lowered.match(/\d+|\D+/g) ?? []).map((run) => (run[0]! >= '0' && run[0]! <= '9' ? Number(run) : run))
  return { text, lowered, tokens }
}

/** The order of the file tree: file2 before file10, and the same in every locale. */
export function compareSegments(a: SegmentKey, b: SegmentKey): number {
  if (a.text === b.text) return 0
  for (let at = 0; at < a.tokens.length && at < b.tokens.length; at++) {
    const one = a.tokens[at]!
    const other = b.tokens[at]!
    if (one === other) continue
    if (typeof one === 'number' && typeof other === 'number') return one - other
    return compareText(String(one), String(other))
  }
  return a.tokens.length - b.tokens.length || compareText(a.lowered, b.lowered) || compareText(a.text, b.text)
}
