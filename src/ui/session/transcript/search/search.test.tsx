/*
 * Checks that the text a transcript search goes through is the text a person can see. The first
 * test renders markdown in a real page, gathers its text nodes and compares them with what
 * `markdownText` makes of the same source, so the fast reader can't drift from the renderer
 * unnoticed. The others call `searchTranscript` on hand-made rows and look at the limit on
 * matches, at folding of case and accents, and at content that must stay out of the results.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { MessageMarkdown } from '../rows/content/message-markdown.tsx'
import type { TranscriptEntry } from '../stream/entries.ts'
import { foldText } from './fold-text.ts'
import { markdownText } from './markdown-text.ts'
import { searchTranscript } from './search-transcript.ts'
import { walkSearchableText } from './walk-text.ts'
import { TestPage } from '../requests/testing/test-transcript.tsx'

const words = (text: string) => text.replace(/\s+/g, ' ').trim()

test.each([
  { name: 'plain words', source: 'It is 3 * 4 and a_snake_case, _private too.\nOn two lines.' },
  { name: 'marks inside a line', source: 'A **bold *and* slanted** word, __init__ and ~~gone~~, ***all*** of it.' },
  { name: 'code', source: 'Run `npm  test **now**` or ``a ` b``, never \\*this\\*.' },
  {
    name: 'links and pictures',
    source: 'See [the *manual*](https://example.com/a_(b) "Title") ![a](x.png) <https://x.y/z>.',
  },
  { name: 'blocks', source: '# Head\n\n> quoted\n> words\n\n- one\n  - [x] two\n\n1. three\n\n---\n\nlast' },
  { name: 'a table', source: '| Name | Size |\n|:-----|-----:|\n| a.ts | 12 |' },
  { name: 'fenced code', source: 'Before\n\n```ts\nconst a = b * c * d // **x**\n```\n\nafter' },
  { name: 'code that is still being written', source: 'So:\n\n```sh\nls *.ts | wc' },
  { name: 'letters that are written in another way', source: 'a &amp; b &lt; c, İstanbul' },
])('the text that is searched is what stands on screen: $name', async ({ source }) => {
  const { container } = await render(
    <TestPage>
      <MessageMarkdown source={source} />
    </TestPage>,
  )
  let shown = ''
  walkSearchableText(container, ({ data }) => void (shown += `${data} `))
  // Whitespace is dropped on both sides, because the walk adds a space after each text node and
  // `markdownText` puts blank lines around blocks. Only the characters and their order are
  // compared.
  const compact = (text: string) => foldText(text).replace(/\s+/g, '')
  expect(compact(markdownText(source))).toBe(compact(shown))
  // Two empty texts would be equal too, so this makes sure that something was compared.
  expect(words(markdownText(source))).not.toBe('')
})

const row = (id: string, text: string): TranscriptEntry => ({ type: 'user', id, sessionId: 's', content: text })

test.each([
  { count: 1000, truncated: false },
  { count: 1001, truncated: true },
])('a thousand matches are enough: $count', ({ count, truncated }) => {
  // For 1000, row `a` holds 999 matches and `b` the last one, at index 2 because the gap of an
  // unloaded row keeps its index. For 1001, `a` alone fills the limit, and the match in `b` only
  // sets `truncated`.
  const result = searchTranscript([row('a', 'tea '.repeat(count - 1)), undefined, row('b', 'TEA')], ' Tea ')
  expect([result.matches.length, result.truncated]).toEqual([1000, truncated])
  expect(result.matches[999]).toEqual(
    truncated
      ? { itemIndex: 0, itemId: 'a', openId: 'a', occurrence: 999 }
      : { itemIndex: 2, itemId: 'b', openId: 'b', occurrence: 0 },
  )
})

test.each(['murcielago hindu', 'MURCIÉLAGO', 'murcie\u0301lago'])(
  'words are found with and without their accents, as in the search of all conversations: %s',
  (query) => {
    expect(searchTranscript([row('a', 'El murciélago hindú comía')], query).matches).toHaveLength(1)
  },
)

test('what nobody sees is not found, and a notice by the words that its row tells it in', () => {
  const head = { id: 'x', sessionId: 's' }
  const publish = { toolName: 'Artifact', input: { action: 'publish' as const, title: 'tea' }, result: null }
  const entries: TranscriptEntry[] = [
    { ...head, type: 'thought', text: 'tea' },
    { ...head, type: 'tool_call', toolCallId: 'x', title: 'Publish', status: 'failed', artifact: publish },
    { ...head, type: 'assistant', content: [{ type: 'text', text: 'See [this](https://tea.example)' }] },
  ]
  expect(searchTranscript(entries, 'tea').matches).toEqual([])
  expect(searchTranscript(entries, '  ').matches).toEqual([])
  // The notice's `content` isn't searched, only the words that its kind is shown with.
  const notice: TranscriptEntry = { ...head, type: 'system', content: 'tea', notice: { kind: 'limit_continue' } }
  const countOf = (query: string) => searchTranscript([notice], query).matches.length
  expect([countOf('tea'), countOf('usage limit')]).toEqual([0, 1])
})
