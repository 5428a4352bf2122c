export interface TextRange {
  from: number
  to: number
}

export const isInside = (position: number, ranges: readonly TextRange[]): boolean =>
  ranges.some(({ from, to }) => from <= position && position < to)

/** The lines of a text with their positions, without the line breaks. */
export function* linesOf(text: string): Generator<TextRange & { text: string }> {
  for (let from = 0; ;) {
    const end = text.indexOf('\n', from)
    const to = end === -1 ? text.length : end
    yield { from, to, text: text.slice(from, to) }
    if (end === -1) return
    from = end + 1
  }
}
