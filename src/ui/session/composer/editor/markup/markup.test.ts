/*
 * Checks the composer's text scanners on plain strings, without an editor. Found ranges are mostly
 * turned back into the text they cover, so that a wrong offset fails as well. A null or an empty
 * list stands for text that has to be left as it is.
 */
import { expect, test } from 'vitest'
import { findAppLinks } from '#common/prompts/app-links.ts'
import { readPastedAppLink } from './app-links.ts'
import { completeCodeFence, scanCodeRanges } from './code-ranges.ts'
import { mentionQueryAt } from './mention-query.ts'
import { disambiguatePathLabels, pathOfToken, pathToken, scanTokenRanges } from './tokens.ts'

// A letter before the `@` rules a mention out, and a space ends it, unless a quotation mark
// follows the `@`.
test.each([
  { text: 'see @src/ma', query: 'src/ma' },
  { text: '@', query: '' },
  { text: 'ada@example', query: null },
  { text: '@"my notes', query: 'my notes' },
  { text: 'a@"my notes', query: null },
  { text: '@src and more', query: null },
])('the mention at the end of $text', ({ text, query }) => {
  // An empty query stays an empty string and so differs from null, which means no mention.
  expect(mentionQueryAt(text, text.length)?.query ?? null).toBe(query)
})

// In the second case neither the three backticks nor the tildes close the fence of four. In the
// first, the last backtick has no partner and is no code.
test.each([
  { name: 'runs of one length belong together', text: '`a` ``b`c`` `d', code: ['`a`', '``b`c``'] },
  {
    name: 'a fence is closed by at least as many of the same',
    text: '````\n```\n~~~~\n````\n`x`',
    code: ['````\n```\n~~~~\n````', '`x`'],
  },
  { name: 'tildes may have backticks beside them', text: '~~~ a`b`\n`x`\n~~~  ', code: ['~~~ a`b`\n`x`\n~~~  '] },
  { name: 'backticks in its information open no fence', text: '``` a`b\nx', code: [] },
  { name: 'a fence left open reaches the end', text: 'a\n```ts\nb\n\nc', code: ['```ts\nb\n\nc'] },
  { name: 'four spaces are too many', text: '    ```\na', code: [] },
])('$name', ({ text, code }) => {
  expect(scanCodeRanges(text).map(({ from, to }) => text.slice(from, to))).toEqual(code)
})

// The bar in `after` marks the caret, which starts at the end of `before` unless given. After
// "Look:" the space is replaced too: the change begins at 5, and the caret lands at 10, behind a
// line break, the fence and another break.
test.each([
  { before: '``', after: '```\n|\n```' },
  { before: 'Look: ``', after: 'Look:\n```\n|\n```' },
  { before: 'a\n``\nb', caret: 4, after: 'a\n```\n|\n```\nb' },
  { before: '```', after: null },
  { before: '> ``', after: null },
  { before: '`a` ``', after: null },
  { before: '`` b', caret: 2, after: null },
  { before: '~~~\n``', after: null },
])('a third backtick after $before', ({ before, caret = before.length, after }) => {
  // Applies the completion as the editor's input handler does, replacing the text from
  // `replaceFrom` to the caret.
  const completion = completeCodeFence(before, caret)
  const text = completion && before.slice(0, completion.replaceFrom) + completion.insert + before.slice(caret)
  expect(text && `${text.slice(0, completion!.caret)}|${text.slice(completion!.caret)}`).toBe(after)
})

test('a token counts only where it stands by itself', () => {
  // Brackets, commas and full stops may touch a token, but a longer word that contains it doesn't
  // count.
  const text = '/plan (@src/a.ts), @src/a.ts.\n@src/a.tsx x/plan /planner\n> @src/a.ts'
  const found = scanTokenRanges(text, ['@src/a.ts', '/plan']).map(
    ({ from, to, kind }) => `${kind} ${text.slice(from, to)}`,
  )
  // The path inside the quote is found as well, after the quote itself.
  expect(found).toEqual(['command /plan', 'path @src/a.ts', 'path @src/a.ts', 'quote > @src/a.ts', 'path @src/a.ts'])
})

test('paths go into a prompt and are shown by the least that tells them apart', () => {
  const paths = ['src/a/index.ts', 'src/b/index.ts', 'C:\\repo\\main.rs', 'README.md']
  expect([...disambiguatePathLabels(paths).values()]).toEqual(['a/index.ts', 'b/index.ts', 'main.rs', 'README.md'])
  expect(['my notes.md', 'a.ts'].map(pathToken)).toEqual(['@"my notes.md"', '@a.ts'])
  // Reading a token gives back the path it was made from, with or without quotation marks.
  expect(['my notes.md', 'a.ts'].map(pathToken).map(pathOfToken)).toEqual(['my notes.md', 'a.ts'])
})

// The id is in lower case, while the address stays as written, without the punctuation after it.
test.each([
  { text: 'See orvane://task/AB-1, please.', found: ['task ab-1 orvane://task/AB-1'] },
  { text: 'orvane://note/n1?section=2.', found: ['note n1 orvane://note/n1?section=2'] },
  { text: 'orvane://task/new orvane://task/import?x=1 orvane://session/a/b orvane://settings/x', found: [] },
])('links in $text', ({ text, found }) => {
  expect(findAppLinks(text).map(({ kind, id, address }) => `${kind} ${id} ${address}`)).toEqual(found)
})

// The query is kept for notes and dropped for tasks. In the last case the link begins at 4 instead
// of 0, so the text is more than a link.
test.each([
  { pasted: ' ORVANE://Task/AB-1/?x=1\n', link: 'orvane://task/ab-1' },
  { pasted: 'orvane://note/N1?section=2', link: 'orvane://note/n1?section=2' },
  { pasted: 'see orvane://task/ab-1', link: null },
])('pasting $pasted', ({ pasted, link }) => {
  expect(readPastedAppLink(pasted)).toBe(link)
})
