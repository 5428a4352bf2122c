/*
 * Finds quoted passages in the rendered rows and paints them, and turns a selection into the
 * offsets that later find it again. Both directions count only characters that aren't whitespace,
 * so changed line breaks and indents don't move a position. For painting, a row is read into texts
 * without whitespace, the quote's key is searched in them, and the chosen match is mapped back to
 * text nodes. The offsets refer to the row's own text and not to its shadow roots.
 */
import { findRow } from '../rows/list/scroll-view.ts'
import { adoptHighlightStyles, canHighlight, highlightNames, paintHighlight } from '../search/page-highlights.ts'
import { toLiveRange } from '../search/text-places.ts'
import { walkSearchableText } from '../search/walk-text.ts'
import { quoteKey, type TranscriptQuote } from './quote-locations.ts'

/** The characters of a row's text that aren't whitespace, each with its position in the page. */
interface TextTree {
  /**
   * Also lower-cased by `quoteKey`, so that it can be searched for the key of a quote.
   */
  text: string
  placeOf: (index: number) => { node: Text; offset: number } | undefined
}

/** Reads the row's own text, and then that of each shadow root in it. */
function readTextTrees(row: Element): TextTree[] {
  // The row goes in first, so tree 0 is its own text even when it has none. `chooseOccurrence`
  // relies on that.
  const trees = new Map<Node, { text: string; pieces: { node: Text; start: number }[] }>([
    [row, { text: '', pieces: [] }],
  ])
  walkSearchableText(
    row,
    (node, scope) => {
      const tree = trees.getOrInsertComputed(scope, () => ({ text: '', pieces: [] }))
      tree.pieces.push({ node, start: tree.text.length })
      // The key must keep one code unit for each counted character, or `placeOf` would drift. That
      // is why `quoteKey` replaces 'İ', which lower-cases to two.
      tree.text += quoteKey(node.data)
    },
    adoptHighlightStyles,
  )
  return [...trees.values()].map(({ text, pieces }) => ({
    text,
    placeOf(index) {
      // A node of mere whitespace has the same start as the node after it. Taking the last match
      // skips to the one that holds the character.
      const piece = pieces.findLast(({ start }) => start <= index)
      return piece && { node: piece.node, offset: offsetOfCharacter(piece.node.data, index - piece.start) }
    },
  }))
}

/** The position in a text of its nth character that isn't whitespace. */
function offsetOfCharacter(text: string, nth: number): number {
  // In 'more t ea', character 4 is the 't' at offset 5, since the space isn't counted.
  let left = nth
  for (let offset = 0; offset < text.length; offset++) {
    if (!/\s/.test(text[offset]!) && left-- === 0) return offset
  }
  return text.length
}

interface Occurrence {
  tree: number
  start: number
}

/** Highlights the passages that the prompt quotes. Answers the range of each, or null for one that isn't drawn. */
export function applyQuoteHighlights(
  container: Element,
  quotes: readonly (TranscriptQuote | null)[],
): (StaticRange | null)[] {
  // The answer keeps one entry for each quote, so callers can use the quote's index.
  if (!canHighlight()) return quotes.map(() => null)
  const treesByRow = new Map<Element, TextTree[]>()
  // Places already given to a quote in this call, so that equal quotes spread over equal passages.
  const taken = new Set<string>()
  const ranges = quotes.map((quote) => {
    const row = quote && findRow(container, quote.itemId)
    if (!quote || !row) return null
    const trees = treesByRow.getOrInsertComputed(row, readTextTrees)
    const needle = quoteKey(quote.quote)
    const all = needle === '' ? [] : findOccurrences(trees, needle)
    const keyOf = ({ tree, start }: Occurrence) => `${quote.itemId}\n${tree}:${start}`
    const free = all.filter((each) => !taken.has(keyOf(each)))
    // With more equal quotes than passages, the surplus ones share a place.
    const chosen = chooseOccurrence(free.length > 0 ? free : all, needle.length, quote)
    if (!chosen) return null
    taken.add(keyOf(chosen))
    const { placeOf } = trees[chosen.tree]!
    // The end is found through the last character and not the one after it, which may lie in
    // another node or not exist.
    const [first, last] = [placeOf(chosen.start), placeOf(chosen.start + needle.length - 1)]
    if (!first || !last) return null
    return new StaticRange({
      startContainer: first.node,
      startOffset: first.offset,
      endContainer: last.node,
      endOffset: Math.min(last.offset + 1, last.node.length),
    })
  })
  // Painted even when no range is left, which removes the highlights of the previous call.
  paintHighlight(
    highlightNames.quote,
    container,
    ranges.filter((range) => range !== null),
  )
  return ranges
}

function findOccurrences(trees: readonly TextTree[], needle: string): Occurrence[] {
  return trees.flatMap(({ text }, tree) => {
    const found: Occurrence[] = []
    // Advances by one character, so overlapping matches count: 'aa' is found twice in 'aaa'.
    for (let start = text.indexOf(needle); start !== -1; start = text.indexOf(needle, start + 1)) {
      found.push({ tree, start })
    }
    return found
  })
}

/** Chooses the occurrence that was quoted, or else the nearest one. */
function chooseOccurrence(
  candidates: readonly Occurrence[],
  length: number,
  { start, end }: TranscriptQuote,
): Occurrence | undefined {
  if (start < 0) return candidates[0]
  // Recorded offsets count the row's own text, so an exact match can only be in tree 0.
  const exact = candidates.find((each) => each.tree === 0 && each.start === start && each.start + length === end)
  if (exact) return exact
  const distance = (each: Occurrence) => Math.abs(each.start - start)
  return candidates.reduce<Occurrence | undefined>(
    (best, each) => (best && distance(best) <= distance(each) ? best : each),
    undefined,
  )
}

/**
 * A static range doesn't follow changes of the page, and its row may have been removed since it
 * was painted.
 */
export const liveRangeOf = (range: StaticRange | null | undefined): Range | null =>
  range && range.startContainer.isConnected ? toLiveRange(range) : null

export interface QuoteOffsets {
  quoteStart: number
  quoteEnd: number
}

const noOffsets: QuoteOffsets = { quoteStart: -1, quoteEnd: -1 }

const countCharacters = (text: string) => text.replace(/\s+/g, '').length

/** The start and end of a selection in a row, counted in characters that aren't whitespace. */
export function quoteOffsetsFromSelection(
  row: Element | null,
  selection: Pick<Selection, 'rangeCount' | 'getRangeAt' | 'toString'> | null,
): QuoteOffsets {
  const range = row && selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : null
  if (!row || !range || !row.contains(range.startContainer)) return noOffsets
  let count = 0
  let quoteStart = -1
  walkSearchableText(row, (node, scope) => {
    if (quoteStart !== -1 || scope !== row) return
    // A selection can also start in an element or in skipped text. Then the first counted node
    // that isn't before the start gives the position.
    if (node === range.startContainer) quoteStart = count + countCharacters(node.data.slice(0, range.startOffset))
    else if (range.comparePoint(node, 0) >= 0) quoteStart = count
    count += countCharacters(node.data)
  })
  if (quoteStart === -1) return noOffsets
  return { quoteStart, quoteEnd: quoteStart + countCharacters(selection!.toString()) }
}
