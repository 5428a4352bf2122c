/*
 * Checks both halves of quoting: finding the row of a quote in the list entries, and finding its
 * characters in the rendered page. The first needs only data, the second a document with
 * selections and the highlight registry.
 */
import { expect, test } from 'vitest'
import type { ToolCallEntry } from '../stream/entries.ts'
import { clusterToolCalls } from '../rows/entries/tool-clusters.ts'
import { applyQuoteHighlights, quoteOffsetsFromSelection } from './quote-highlights.ts'
import { locateQuotes, quoteKey, type QuoteLocation } from './quote-locations.ts'

const step = (id: string, title: string): ToolCallEntry => ({
  type: 'tool_call',
  id,
  sessionId: 's',
  toolCallId: id,
  title,
  status: 'completed',
})
/**
 * The two steps fold into one cluster, so both are found at index 1 and only `openId` tells them
 * apart.
 */
const items = clusterToolCalls([
  { type: 'user', id: 'prompt', sessionId: 's', content: 'Why is it **so** slow?' },
  step('one', 'Read the log'),
  step('two', 'Read the code'),
])

test.each<{
  name: string
  quote: string
  record?: QuoteLocation
  found: [itemIndex: number, openId: string, start: number] | null
}>([
  { name: 'by its words', quote: 'is it so\nslow', found: [0, 'prompt', -1] },
  {
    name: 'in the step that it came from, though that was folded since',
    quote: 'Read',
    record: { messageId: 'two', start: 12, end: 16 },
    found: [1, 'two', 12],
  },
  {
    name: 'by its words when its row is gone',
    quote: 'the code',
    record: { messageId: 'gone', start: 1, end: 8 },
    found: [1, 'title:two', -1],
  },
  { name: 'nowhere', quote: 'something else', found: null },
])('a quote is located $name', ({ quote, record, found }) => {
  // Without a record the map is empty, which leaves only the search by words.
  const records = new Map(record && [[quoteKey(quote), record]])
  const [located] = locateQuotes([quote], records, items)
  expect(located && [located.itemIndex, located.openId, located.start]).toEqual(found)
})

test('each of several equal quotes is painted in a place of its own, the one that was meant first', () => {
  document.body.innerHTML =
    '<div data-conversation-row="a"><p>tea and <b>T</b>ea</p><i data-chat-search-skip>tea</i><p>more t ea</p></div>'
  const quote = { itemId: 'a', quote: 'tea', start: 6, end: 9 }
  // Without whitespace the row reads 'teaandteamoretea', with matches at 0, 6 and 13; the skipped
  // 'tea' doesn't count. The first quote takes 6 exactly, the second has no known start and takes
  // 0, the third gets the remaining 13. The fourth finds nothing free and shares 6.
  const ranges = applyQuoteHighlights(document.body, [quote, { ...quote, start: -1 }, quote, quote, null])
  const places = ranges.map((range) => range && `${range.startContainer.textContent}:${range.startOffset}`)
  expect(places).toEqual(['T:0', 'tea and :0', 'more t ea:5', 'T:0', null])

  const row = document.body.firstElementChild!
  const words = row.querySelector('b')!.nextSibling!
  const selection = document.getSelection()!
  selection.setBaseAndExtent(words, 1, row.lastElementChild!.firstChild!, 6)
  // 'teaand' gives 6, 'T' one more, and the 'e' before the selection makes 8.
  expect(quoteOffsetsFromSelection(row, selection).quoteStart).toBe(8)
  // This selection begins outside of the row, so it has no offsets in it.
  selection.setBaseAndExtent(document.body, 0, words, 1)
  expect(quoteOffsetsFromSelection(row, selection)).toEqual({ quoteStart: -1, quoteEnd: -1 })
  applyQuoteHighlights(document.body, [])
  expect(CSS.highlights.size).toBe(0)
})
