import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { MessageMarkdown } from '../rows/content/message-markdown.tsx'
import { foldText } from './fold-text.ts'
import { markdownText } from './markdown-text.ts'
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
  const compact = (text: string) => foldText(text).replace(/\s+/g, '')
  expect(compact(markdownText(source))).toBe(compact(shown))
  expect(words(markdownText(source))).not.toBe('')
})
