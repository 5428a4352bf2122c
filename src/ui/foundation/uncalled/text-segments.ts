export const endsWithLineBreak = (text: string): boolean => /[\n\r]$/.test(text)

/** Nothing in a browser that can't do it. */
export const createSegmenter = (options?: Intl.SegmenterOptions): Intl.Segmenter | undefined =>
  typeof Intl.Segmenter === 'function' ? new Intl.Segmenter(undefined, options) : undefined

let graphemes: { segmenter: Intl.Segmenter | undefined } | undefined

/** One for the whole page: what a person takes for one character. */
export function graphemeSegmenter(): Intl.Segmenter | undefined {
  graphemes ??= { segmenter: createSegmenter({ granularity: 'grapheme' }) }
  return graphemes.segmenter
}
