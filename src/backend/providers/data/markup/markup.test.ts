/*
 * Pins the exact Markdown that Jira wiki markup and HTML turn into, then checks how both
 * converters behave on oversized or repetitive input. The conversion tables compare whole strings,
 * so a change in escaping, spacing or list nesting fails them. The last test goes one stage
 * further and feeds the converted text to the parser of the pages, since Markdown that looks right
 * here could still render as something else.
 */
import { expect, test } from 'vitest'
import { parseBudgetedMarkdown } from '#ui/components/markdown/tree/parse-markdown.ts'
import { htmlToMarkdown } from './html-to-markdown.ts'
import { jiraWikiToMarkdown } from './jira-wiki-to-markdown.ts'

// Blank markup comes back untouched. In the row case `|Wow!|b\|c!|` over `|d|`, the escaped bar
// doesn't split, so there are 2 columns. With no header, an empty header row is added, and 2 * 3 -
// 3 = 3 cells are padding.
test.each([
  [' \n', ' \n'],
  ['h2. Title\r\nh7. None', '## Title\n\nh7. None'],
  ['* a\n** b\n**# c\n* d\n# e', '- a\n  - b\n    1. c\n- d\n\n1. e'],
  ['||A||B||\n|[x|https://e.com]|{{a|b}}|', '| A | B |\n| - | - |\n| [x](https://e.com) | `a\\|b` |'],
  ['|Wow!|b\\|c!|\n|d|', '| | |\n| - | - |\n| Wow! | b\\|c! |\n| d | |'],
  ['[~accountid:5b1] [Ada|~AccountId:5b1] [~bob]', '@user @Ada @bob'],
  ['[top|#a][#b] [^log.txt] [no link] [x|javascript:alert(1)]', 'top *log.txt* \\[no link] \\[x|javascript:alert(1)]'],
  ['{color:red}red{color} a -- b --- c (/) f(x) (off)', 'red a – b — c ✅ f(x) (off)'],
  ['{panel:bgColor=#deebff}\n* Mind it\n{panel}\n{quote}Yes{quote}', '- Mind it\n\nYes'],
  ['*bold _both_* -gone- +under+ ??who?? x{*}y{*}z', '**bold _both_** ~~gone~~ under *who* x**y**z'],
  ['snake_case_name, well-known - 2*3*4 \\*not\\* $5', 'snake_case_name, well-known - 2\\*3\\*4 \\*not\\* \\$5'],
  ['(see https://e.com/a_(b)_c). *https://e.com*', '(see <https://e.com/a_(b)_c>). **<https://e.com>**'],
  ['!shot.png|width=20! Hey!you!', '![shot.png](shot.png) Hey!you!'],
  ['a\\\\\\\\b\nc\n----\nbq. said', 'a\\\n\u00a0\\\nb\\\nc\n\n---\n\n> said'],
  [
    'Run {code}a *b*{code}{noformat}{noformat} now\n{code:title=T|language=js}\n* x\n\n{code}',
    'Run `a *b*` now\n\n```js\n* x\n\n```',
  ],
  ['\u{f0000} {{\u{f0001}}} {code}open', '\u{f0000} `\u{f0001}` {code}open'],
])('Jira markup %j', (markup, markdown) => {
  expect(jiraWikiToMarkdown(markup)).toBe(markdown)
})

// The no-break space between two breaks keeps the middle line from being blank, which would end
// the paragraph. `language-Math` loses its language whatever its case.
test.each([
  ['a<br><br>b', 'a\\\n\u00a0\\\nb'],
  [
    '<a href="https://e.com"><img src="i.png" alt=""></a><a href="https://f.com"></a>',
    '[![i.png](i.png)](https://e.com)<https://f.com>',
  ],
  ['<ol start="0"><li>a</li></ol><ul><li>$5</li></ul>', '0. a\n\n- \\$5'],
  ['<pre><code class="language-Math">x</code></pre>', '```\nx\n```'],
  ['<table><tr><th>A</th></tr><tr><td>long cell</td></tr></table>', '| A |\n| - |\n| long cell |'],
])('HTML %j', (html, markdown) => {
  expect(htmlToMarkdown(html)).toBe(markdown)
})

// The title has `%#`, the index of the case, because printing the input would put up to 65,000
// characters into the test's name.
test.each(['<div>'.repeat(10_000), 'a<br>'.repeat(13_000), 'a<br>'.repeat(1_000)])(
  'hostile HTML %# comes back as it is',
  (html) => {
    expect(htmlToMarkdown(html)).toBe(html)
  },
)

test.each([
  '{{',
  '[',
  '!a',
  '*a ',
  '*a* ',
  '\\*',
  '{code}',
  '{code:a}',
  '|',
  'a\\\\',
  ')',
  '* a\n',
  ' ',
  '\n',
  '{color:',
])('Jira markup full of %j ends, and stays about its size', (piece) => {
  // `repeat` drops the fraction of its count, so the markup has at most 39,015 characters. That is
  // below the converter's limit of 40,000, above which it would return its input and the test
  // would prove nothing.
  const markup = `https://e.com/${piece.repeat(39_000 / piece.length)}x`
  expect(jiraWikiToMarkdown(markup).length).toBeLessThan(markup.length * 4)
})

test('a table that is mostly padding stays text', () => {
  // One row of 1,000 cells above 1,000 rows of one cell would need 1,000 * 1,002 - 2,000 =
  // 1,000,000 empty cells, far over the budget of 5,000.
  expect(jiraWikiToMarkdown(`${'|a'.repeat(1000)}\n${'|b\n'.repeat(1000)}`).length).toBeLessThan(10_000)
})

test('a whole issue renders through the markdown of the pages', () => {
  const markup =
    'h1. Cart\n# Add\n#* two\n||Step||Costs||\n|[docs|https://e.com]|$5 and $$6$$|\n{code:ts}\nlet a\n{code}'
  // Tag names in document order are enough to show the structure. The dollar signs in the table
  // must add no tag of their own, which they would if they were read as math.
  const tags = JSON.stringify(parseBudgetedMarkdown(jiraWikiToMarkdown(markup))).matchAll(/"tagName":"(\w+)"/g)
  expect([...tags].map(([, tag]) => tag).join(' ')).toBe(
    'h1 ol li ul li table thead tr th th tbody tr td a td pre code',
  )
})
