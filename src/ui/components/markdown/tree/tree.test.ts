/*
 * Tests the whole way from markdown to HTML tree through `parseBudgetedMarkdown`, and
 * `nodePlainText` on the markdown's own tree. Expected output is compared as the short markup of
 * `show`, while the checks on links, handlers and fences go through the nodes of `listNodes`,
 * since `show` leaves out some of what they look for. The budget is tested from both ends: random
 * texts must give the same tree with and without it, and costly ones must make it throw.
 */
import type { Nodes } from 'hast'
import type { PhrasingContent } from 'mdast'
import { describe, expect, test } from 'vitest'
import { nodePlainText } from './plain-text.ts'
import { parseBudgetedMarkdown, parseMarkdown } from './parse-markdown.ts'
import { createWorkBudget, WorkBudgetExceeded } from './work-budget.ts'

/** A tree as short markup, without positions: what a test can show. */
function show(node: Nodes): string {
  if (node.type === 'text') return node.value
  // Trimmed, so white space just inside a tag never appears in an expectation.
  const content = 'children' in node ? node.children.map(show).join('').trim() : ''
  // A root shows as its children alone, and a node without children, such as `raw`, as nothing. A
  // test that no raw HTML is left must therefore look at the nodes themselves.
  if (node.type !== 'element') return content
  // Source lines and heading data would clutter each expectation; others, such as
  // `dataReferenceNumber` and `dataDisplay`, stay visible.
  const shown = Object.entries(node.properties).filter(([name]) => !/^data(?:Source|Heading)/.test(name))
  // Values get no quotes and text is not escaped. In an expectation, a tag with quoted attributes
  // is therefore text that was left as written, and one without quotes is a real element.
  const attributes = shown.map(([name, value]) => ` ${name}=${String(value)}`).join('')
  return `<${node.tagName}${attributes}>${content}</${node.tagName}>`
}

const listNodes = (node: Nodes): Nodes[] => [node, ...('children' in node ? node.children.flatMap(listNodes) : [])]

/**
 * Draws within a budget, so an example also fails when it costs more than the budget allows.
 */
const draw = (source: string) => show(parseBudgetedMarkdown(source, createWorkBudget()))

describe('what a text becomes', () => {
  // This and the next text are long enough that scanning the rest again from each dot or `<a `
  // would grow with the square of their length.
  const dotted = `http://my_host/${'.'.repeat(200_000)}`
  const unfinished = `<div>${'<a '.repeat(100_000)}.`
  test.each([
    [
      'an anchor’s two tags and the text between become a link',
      '<a href="https://u.dev">go *on*</a>',
      '<p><a href=https://u.dev>go <em>on</em></a></p>',
    ],
    [
      'an anchor around nothing shows its address',
      'x <a href="https://u.dev"></a>',
      '<p>x <a href=https://u.dev>https://u.dev</a></p>',
    ],
    ['an anchor that never ends stays text', 'x <a href="https://u.dev">go', '<p>x <a href="https://u.dev">go</p>'],
    [
      'an image of HTML becomes one',
      'x <img alt=me src="https://u.dev/a.png" width=3>',
      '<p>x <img src=https://u.dev/a.png alt=me></img></p>',
    ],
    ['an image without an address stays text', 'x <img alt="me">', '<p>x <img alt="me"></p>'],
    [
      'a picture is its image',
      '<picture>\n<source srcset="https://u.dev/b.png">\n<img src="https://u.dev/a.png" alt="A">\n</picture>',
      '<p><img src=https://u.dev/a.png alt=A></img></p>',
    ],
    [
      'a linked image is both',
      '<a href="https://u.dev"><img src="https://u.dev/a.png"></a>',
      '<p><a href=https://u.dev><img src=https://u.dev/a.png alt=></img></a></p>',
    ],
    ['a comment goes', 'a<!-- b -->c', '<p>ac</p>'],
    [
      'a number refers to something',
      'see #42, not a#1 or #0',
      '<p>see <a href=#42 dataReferenceNumber=42>#42</a>, not a#1 or #0</p>',
    ],
    ['a number in a link is the link’s', '[see #42](https://u.dev)', '<p><a href=https://u.dev>see #42</a></p>'],
    [
      'local servers are linked like whole addresses',
      'on localhost:3000/a?b=1. and http://u.dev/c.',
      '<p>on <a href=http://localhost:3000/a?b=1>localhost:3000/a?b=1</a>. and <a href=http://u.dev/c>http://u.dev/c</a>.</p>',
    ],
    [
      'formulas keep what the parser would unescape',
      String.raw`a\* \(x_1*y*\) b & \(z\)`,
      '<p>a* <math dataDisplay=false>x_1*y*</math> b & <math dataDisplay=false>z</math></p>',
    ],
    [
      'a formula may hold what looks like emphasis',
      String.raw`\[a*b c*d\]`,
      '<p><math dataDisplay=true>a*b c*d</math></p>',
    ],
    ['a formula without an end is none', String.raw`\(x \[ \] y`, '<p>(x [ ] y</p>'],
    // Looked at anew from each dot, it would keep the page for a minute.
    ['an address may hold any number of dots', `${dotted}x.`, `<p><a href=${dotted}x>${dotted}x</a>.</p>`],
    // As is what follows each of these.
    ['tags that never end stay text', unfinished, `<p>${unfinished}</p>`],
    [
      'a tag may hold a `<`, and one that never ends hides no other',
      '<div><img alt=a<b src=https://u.dev/a.png> <a title="<img src=https://u.dev/b.png>',
      '<p><div><img src=https://u.dev/a.png alt=a></img> <a title="<img src=https://u.dev/b.png alt=></img></p>',
    ],
    ['prices are no formulas', 'from $5 to $10', '<p>from $5 to $10</p>'],
  ])('%s', (_name, source, expected) => {
    expect(draw(source)).toBe(expected)
  })

  test('lines that are kept end where they do in the text, and no list grows empty ones', () => {
    // Covers a line end of `\r\n`, one right after emphasis, and one whose two trailing spaces
    // already make a break and must not yield a second. The line end between the list items must
    // add no break.
    const source = 'Steps:\r\nopen *the page*\nlook  \nagain\n- one\n- two'
    expect(show(parseBudgetedMarkdown(source, createWorkBudget(), { keepsLines: true }))).toBe(
      '<p>Steps:<br></br>\nopen <em>the page</em><br></br>\nlook<br></br>\nagain</p>\n' +
        '<ul><li>one</li>\n<li>two</li></ul>',
    )
  })

  // Some schemes are disguised by mixed case, an encoded line feed, a tab or a leading space.
  // `keepsLocal` stays false here, so relative targets and those within the app must go as well.
  test.each([
    '[a](javascript:alert(1))',
    '[a](JaVa&#x0A;script:alert(1))',
    '<javascript:alert(1)>',
    '[a]\n\n[a]: javascript:alert(1)',
    '<a href="javascript:alert(1)">a</a>',
    '<a href=" java\tscript:alert(1)">a</a>',
    '<img src="javascript:alert(1)">',
    '![a](data:text/html,<script>alert(1)</script>)',
    '[a](vbscript:x) [b](file:///etc/passwd) [c](#/settings) [d](//u.dev) [e](settings)',
    '<script>alert(1)</script>',
    '<b onclick="alert(1)">a</b> <iframe src="https://u.dev"></iframe>',
    '<a href="https://u.dev" onclick="alert(1)">a</a>',
    '```js" onload="alert(1)\n```',
  ])('nothing comes alive: %s', (source) => {
    const nodes = listNodes(parseBudgetedMarkdown(source))
    // With `allowDangerousHtml`, `toHast` turns HTML nodes that are still in the tree into `raw`
    // ones, so a single one here means that a step before or after it let HTML through.
    expect(nodes.filter(({ type }) => type === 'raw')).toEqual([])
    for (const { tagName, properties } of nodes.filter((node) => node.type === 'element')) {
      expect(tagName).not.toMatch(/script|iframe|^b$/)
      // The names are joined by commas, so `\bon` matches only where a name begins, as in
      // `onClick`.
      expect(Object.keys(properties).join()).not.toMatch(/\bon/i)
      // A refused link may lack `href` or have an empty one; the only target that may remain is
      // the harmless one used in the examples.
      expect(properties.href ?? '').toMatch(/^$|^https:\/\/u\.dev$/)
      // No source here has an image that may be shown, so `src` has to be absent, not just empty.
      expect(properties.src).toBeUndefined()
    }
  })

  // `undefined` means that the code carries no mark at all, as with indented code or a fence of a
  // single line; `false` is a fence that was looked at and found open. A closing run must use the
  // same character and be at least as long as the opening one.
  test.each([
    ['closed', '```js\na\n```', true],
    ['still open', '```js\na', false],
    ['four backticks need four', '````\na\n```', false],
    ['backticks need backticks', '```\na\n~~~', false],
    ['in a quote', '> ~~~\n> a\n> ~~~~', true],
    ['on one line', '```js', undefined],
    ['indented code has no fence', '    a\n    b', undefined],
  ])('a fence says whether it is closed: %s', (_name, source, closed) => {
    const blocks = listNodes(parseBudgetedMarkdown(source))
      .filter((node) => node.type === 'element')
      .filter(({ tagName }) => tagName === 'code')
    // Comparing whole lists also proves that the source gave exactly one `code` element.
    expect(blocks.map(({ properties }) => properties.dataFenceClosed)).toEqual([closed])
  })
})

test('a plain text runs on inside a line, and breaks between blocks', () => {
  const tree = parseMarkdown('# A *b*\n\n- one `x\ny` ![pic](u)\n- two  \nthree\n\n<b>c</b>')
  // The root, the list and its items put their children on separate lines. Within a paragraph, the
  // line end in the code becomes a space, the image gives `pic`, and the hard break after `two`
  // stays a line end.
  expect(nodePlainText(tree)).toBe('A b\none x y pic\ntwo\nthree\n<b>c</b>')
  const spaced: PhrasingContent[] = [
    { type: 'text', value: 'a ' },
    { type: 'emphasis', children: [{ type: 'text', value: ' b ' }] },
    { type: 'inlineCode', value: ' c' },
  ]
  // `a ` and ` b ` share one space, giving `a b `. The code's own leading space is kept, hence the
  // two before `c`.
  expect(nodePlainText({ type: 'paragraph', children: spaced })).toBe('a b  c')
})

describe('the work budget', () => {
  // What neighbours what decides how the parser reads a text: random neighbours find what no example shows.
  test('changes nothing in a tree', () => {
    // Splitting at `|` leaves no piece with a pipe in it, so `concat` adds a lone one and a
    // delimiter row, without which no table could arise.
    const pieces =
      'a|b |\n|\n\n|*|**|_|`|``|```\n|~~|~|[|](u)|]|![|[^1]|[^1]: |[a]: u\n|<a href="u">|</a>|<b>|<!--|-->|>|> |- |1. |    |\t|\\|\\(|\\)|&amp;|&|#42|# |=\n|---\n|http://x.y/|www.a.b|c@d.e|$$|$|- [ ] |\r\n|\0|localhost:80|!|:'
        .split('|')
        .concat('|', '|-|\n')
    // A fixed seed builds the same 800 texts on every run, so a failure can be repeated.
    let seed = 1
    const pick = (count: number) => {
      // `seed` stays below 2 ** 31, so the result lies between 0 and `count - 1`. The first call
      // turns 1 into 1,103,527,590, about 0.514 of the range; `pick(40)` gives 20, and the first
      // text has 21 pieces.
      seed = (seed * 1_103_515_245 + 12_345) % 2 ** 31
      return Math.floor((seed / 2 ** 31) * count)
    }
    for (let round = 0; round < 800; round += 1) {
      const source = Array.from({ length: 1 + pick(40) }, () => pieces[pick(pieces.length)]).join('')
      const tree = parseBudgetedMarkdown(source, createWorkBudget())
      // `source` stands on both sides only so that a failure prints the text that caused it.
      expect({ source, tree }).toEqual({ source, tree: parseBudgetedMarkdown(source) })
    }
  })

  // `repeat` drops a fraction, so a unit of three characters gives 999,999. Length alone spends
  // about a third of the 3,000,000 units; the rest must come from charges made while parsing or
  // building. The repeated address is far shorter as a source, but it has 300,014 characters, so
  // ten references to it already exceed the budget.
  const million = (unit: string) => unit.repeat(1_000_000 / unit.length)
  test.each([
    ['brackets', million('[')],
    ['closed brackets', million('[') + million(']')],
    ['emphasis that closes nothing', million('a*_')],
    ['emphasis in emphasis', million('*a ') + million('a* ')],
    ['quotes in quotes', million('>')],
    ['lists in lists', million('1. ')],
    ['quotes that grow', Array.from({ length: 150 }, (_, line) => '>'.repeat(90 * line)).join('\n')],
    ['lines that continue a quote', `> a\n${million('b\n')}`],
    ['headings', million('a\n=\n')],
    ['a table of empty cells', `${'|a'.repeat(9_000)}\n${'|-'.repeat(9_000)}\n${'|\n'.repeat(9_000)}`],
    ['an address that is repeated', `${'[a]'.repeat(30_000)}\n\n[a]: https://u.dev/${'b'.repeat(300_000)}`],
  ])('ends the work on %s', (_name, source) => {
    // Without a budget, each of them takes minutes, or all memory.
    expect(() => parseBudgetedMarkdown(source, createWorkBudget())).toThrow(WorkBudgetExceeded)
  })
})
