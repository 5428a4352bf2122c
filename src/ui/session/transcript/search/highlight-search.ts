import { rowAttribute } from '../rows/list/scroll-view.ts'
import { foldText, needleOf } from './fold-text.ts'
import { adoptHighlightStyles, canHighlight, highlightNames, paintHighlight } from './page-highlights.ts'
import type { TranscriptSearchMatch } from './search-transcript.ts'
import { createTextPlaces, toLiveRange, type TextPlaces } from './text-places.ts'
import { blockAround, walkSearchableText } from './walk-text.ts'

/** The current match; `occurrence` is -1 when there is none. */
export type ActiveSearchMatch = Pick<TranscriptSearchMatch, 'itemId' | 'openId' | 'occurrence'>

/**
 * Highlights the matches in the drawn rows, and answers the range of the current one if it is drawn. An empty query
 * removes the highlights.
 */
export function highlightChatSearch(root: Element, query: string, active: ActiveSearchMatch | null): Range | null {
  if (!canHighlight()) return null
  const needle = needleOf(query)
  const all: StaticRange[] = []
  let activeRange: Range | null = null
  for (const row of needle === '' ? [] : root.querySelectorAll(`[${rowAttribute}]`)) {
    const outer = row.parentElement?.closest(`[${rowAttribute}]`)
    // A row inside another one was searched with that one.
    if (outer && root.contains(outer)) continue
    const isActive = row.getAttribute(rowAttribute) === active?.itemId
    const ranges = findInRow(row, needle)
    const place = isActive && active ? findActive(row, ranges, active) : -1
    for (const [index, range] of ranges.entries()) {
      if (index === place) activeRange = toLiveRange(range)
      else all.push(range)
    }
  }
  paintHighlight(highlightNames.match, root, all)
  paintHighlight(highlightNames.active, root, activeRange ? [activeRange] : [])
  return activeRange
}

/**
 * Finds the matches in a row. The texts of shadow roots are searched separately, because no range can cross their
 * border.
 */
function findInRow(row: Element, needle: string): StaticRange[] {
  const scopes = new Map<Node, { node: Text; text: string; gap: string }[]>()
  let block: Element | null = null
  walkSearchableText(
    row,
    (node, scope) => {
      const blockBefore = block
      block = blockAround(node)
      const texts = scopes.getOrInsertComputed(scope, () => [])
      texts.push({ node, text: foldText(node.data), gap: block === blockBefore ? '' : '\n' })
    },
    adoptHighlightStyles,
  )
  return [...scopes.values()].flatMap((texts) => findAll(createTextPlaces(texts), needle))
}

function findAll({ text, rangeOf }: TextPlaces, needle: string): StaticRange[] {
  const ranges: StaticRange[] = []
  for (let place = text.indexOf(needle); place !== -1; place = text.indexOf(needle, place + needle.length)) {
    ranges.push(rangeOf(place, place + needle.length))
  }
  return ranges
}

function findActive(row: Element, ranges: readonly StaticRange[], { openId, occurrence }: ActiveSearchMatch): number {
  if (occurrence < 0) return -1
  const segment = row.querySelector(`[data-chat-search-segment="${CSS.escape(openId)}"]`) ?? row
  const inside = ranges.flatMap(({ startContainer }, index) => (segment.contains(startContainer) ? [index] : []))
  // The drawn row may hold fewer matches than its text, such as in a formula.
  return inside[occurrence] ?? inside.at(-1) ?? -1
}
