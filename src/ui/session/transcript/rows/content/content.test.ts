/*
 * Checks the plain functions that prepare a reply for display: joining and fencing its texts,
 * splitting markdown, building addresses, and telling files and outside links from other text.
 * They are called directly, without a page. Most cases stand in tables, where a row pairs an input
 * with the exact result, and undefined means that the input was turned down.
 */
import { describe, expect, test } from 'vitest'
import { artifactPreviewUrl } from './artifact-preview.ts'
import { blockSource, fenceJson, mergeAssistantContent } from './assistant-content.ts'
import { parseFileCandidate, parseLinkedFile } from './files/file-candidate.ts'
import { splitMarkdownBlocks } from './markdown-blocks.ts'
import { safeLink } from '#ui/foundation/links/external-address.ts'

const text = (words: string) => ({ type: 'text' as const, text: words })

describe('the content of a reply', () => {
  test('texts that only together are a JSON document become one block of code', () => {
    // The image keeps the texts before it apart from those after it. Neither `{"a":` nor `1}`
    // parses alone, so the fence shows that joining comes before the check for JSON.
    const image = { type: 'image' as const, data: 'AAAA', mimeType: 'image/png' }
    expect(mergeAssistantContent([text('{"a":'), text('1}'), image, text('Done'), text('.')])).toEqual([
      text('```json\n{"a":1}\n```'),
      image,
      text('Done.'),
    ])
  })

  // Rows without `expected` must come back unchanged. A run of three backticks inside the JSON
  // needs a fence of four. The last row is valid JSON of 1 + 65,534 + 3 = 65,538 characters, so
  // only its length keeps it from being fenced.
  test.each([
    { name: 'a list', source: ' [1, 2]\n', expected: '```json\n[1, 2]\n```' },
    { name: 'code in it', source: '{"a": "```"}', expected: '````json\n{"a": "```"}\n````' },
    { name: 'a bare number', source: '42' },
    { name: 'broken JSON', source: '{"a": 1,}' },
    { name: 'what is fenced already', source: '```json\n{}\n```' },
    { name: 'more than 65,536 characters', source: `[${'1,'.repeat(32_767)}11]` },
  ])('as code: $name', ({ source, expected = source }) => expect(fenceJson(source)).toBe(expected))

  // In the first row both data and an address are given, and the data wins.
  test.each([
    { block: { data: 'AAAA', mimeType: 'image/png', uri: 'file:///a' }, source: 'data:image/png;base64,AAAA' },
    { block: { uri: 'https://example.com/a.png' }, source: 'https://example.com/a.png' },
    { block: { uri: null }, source: '' },
  ])('its address: $source', ({ block, source }) => expect(blockSource(block)).toBe(source))
})

// Empty lines inside a fence or a formula must not part it, even while the closing fence is still
// missing. A link and its definition stay in one block, because the link can't be resolved without
// it.
test.each([
  { name: 'paragraphs and a list', source: 'One\n\nTwo\n\n- a\n\n- b\n\nThree', blocks: 3 },
  { name: 'empty lines in code', source: 'One\n\n```\na\n\nb\n```\n\nTwo', blocks: 3 },
  { name: 'code in a longer fence', source: '````\n```\n\nSame\n````\n\nTwo', blocks: 2 },
  { name: 'code in a line before code with empty lines', source: '```ls```\n\n```\na\n\nb\n\nc\n```', blocks: 2 },
  { name: 'code in a list before such code', source: '- ```\n  a\n  ```\n\n```\na\n\nb\n\nc\n```', blocks: 2 },
  { name: 'empty lines in a formula', source: '$$\na\n\nb\n$$', blocks: 1 },
  { name: 'code whose end is not written yet', source: 'One\n\n```ts\na\n\nb', blocks: 2 },
  { name: 'a pasted log', source: 'INFO\n\n'.repeat(40_000), blocks: 1 },
  {
    name: 'a definition that a link above needs',
    source: 'See [this].\n\nMore\n\n[this]: https://example.com',
    blocks: 1,
  },
])('markdown is parted between its blocks: $name', ({ source, blocks }) => {
  const parts = splitMarkdownBlocks(source)
  expect(parts).toHaveLength(blocks)
  // The parts must add up to the source exactly, including the empty lines between blocks.
  expect(parts.join('')).toBe(source)
})

// The path is encoded piece by piece, so the slash after `charts` stays while the space becomes
// %20 and `#` becomes %23; a bare `#` would begin a fragment. Only the local binding gets an
// origin in front.
test.each([
  { binding: 'local', url: 'http://preview-orvane.localhost/artifact-preview/k3y/charts/a%20%23b.html' },
  { binding: 'remote', url: '/artifact-preview/k3y/charts/a%20%23b.html' },
  { binding: undefined, url: '/artifact-preview/k3y/charts/a%20%23b.html' },
] as const)('an artifact in a window with the binding $binding: $url', ({ binding, url }) =>
  expect(artifactPreviewUrl(binding, 'k3y', 'charts/a #b.html')).toBe(url),
)

// `Makefile:3` passes because of its line, while `useDraft` has neither line, folder nor
// extension. Of the range `#L3-L9` only the start is kept. The web address fails at its colon,
// which must be followed by a line number unless it belongs to a drive letter.
test.each([
  { code: 'src/app.ts', file: { path: 'src/app.ts' } },
  { code: './app.ts:12', file: { path: './app.ts', line: 12 } },
  { code: 'C:\\code\\app.ts:12:5', file: { path: 'C:\\code\\app.ts', line: 12, column: 5 } },
  { code: 'src/app.ts#L3-L9', file: { path: 'src/app.ts', line: 3 } },
  { code: 'Makefile:3', file: { path: 'Makefile', line: 3 } },
  { code: 'useDraft', file: undefined },
  { code: 'npm run build', file: undefined },
  { code: 'https://example.com/a.ts', file: undefined },
  { code: '...', file: undefined },
])('code that may name a file: $code', ({ code, file }) => expect(parseFileCandidate(code)).toEqual(file))

// Unlike inline code, a link may contain spaces once it is decoded. `javascript:` fails because no
// digits follow its colon.
test.each([
  { address: '/home/ada/My%20shop/cart.ts:12', file: { path: '/home/ada/My shop/cart.ts', line: 12 } },
  { address: 'file:///home/ada/My%20shop/cart.ts', file: { path: '/home/ada/My shop/cart.ts' } },
  { address: '../cart.ts#L3', file: { path: '../cart.ts', line: 3 } },
  { address: 'javascript:alert(1)', file: undefined },
])('a link that may lead to a file: $address', ({ address, file }) => expect(parseLinkedFile(address)).toEqual(file))

// `file:` is refused here although parseLinkedFile accepts it: such links are opened as files, not
// as outside addresses.
test.each([
  { href: 'https://example.com', isSafe: true },
  { href: 'mailto:ada@example.com', isSafe: true },
  { href: 'javascript:alert(1)', isSafe: false },
  { href: 'file:///etc/passwd', isSafe: false },
  { href: 'vscode://file/a', isSafe: false },
  { href: '#12', isSafe: false },
])('a link may lead out of the application: $href', ({ href, isSafe }) =>
  expect(safeLink(href)).toBe(isSafe ? href : undefined),
)
