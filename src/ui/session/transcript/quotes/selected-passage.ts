import { rowAttribute } from '../rows/list/scroll-view.ts'
import { blockAround, walkSearchableText } from '../search/walk-text.ts'
import { quotableAround } from './quotable-message.tsx'
import { quoteOffsetsFromSelection } from './quote-highlights.ts'
import type { OnQuote, QuoteLocation } from './quote-locations.ts'

/** Selected text that can be quoted. */
export interface SelectedPassage {
  quote: string
  location: QuoteLocation
  onQuote: OnQuote
  range: Range
}

/** Reads the selection. When it spans several messages, only the first one's part counts. */
export function readSelectedPassage(root: Element, selection: Selection | null): SelectedPassage | null {
  const range = selection && !selection.isCollapsed && selection.rangeCount > 0 ? selection.getRangeAt(0) : null
  const quotable = range && root.contains(range.startContainer) && quotableAround(range.startContainer)
  if (!range || !quotable) return null
  const { element, messageId, onQuote } = quotable
  const quote = textInside(element, range).trim()
  if (quote === '') return null
  const { quoteStart: start, quoteEnd: end } = quoteOffsetsFromSelection(element.closest(`[${rowAttribute}]`), {
    rangeCount: 1,
    getRangeAt: () => range,
    toString: () => quote,
  })
  return { quote, location: { messageId, start, end }, onQuote, range }
}

/**
 * The text as a person reads it: each block begins on a new line, and texts that don't belong to the message are left
 * out.
 */
function textInside(element: Element, range: Range): string {
  let text = ''
  let block: Element | null = null
  walkSearchableText(element, (node) => {
    if (!range.intersectsNode(node)) return
    const start = node === range.startContainer ? range.startOffset : 0
    const end = node === range.endContainer ? range.endOffset : node.length
    const ownBlock = blockAround(node)
    if (block && ownBlock !== block && !text.endsWith('\n')) text += '\n'
    block = ownBlock
    text += node.data.slice(start, end)
  })
  return text
}
