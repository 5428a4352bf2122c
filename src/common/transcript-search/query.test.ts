/*
 * Checks how search text is split into usable and too short words, and how a whole text is taken
 * within one session.
 */
import { expect, test } from 'vitest'
import { parseInSessionQuery, parseTranscriptQuery } from './query.ts'

test.each([
  { text: ' fetch  retry fetch', terms: ['fetch', 'retry'], ignored: [] },
  { text: 'go to "the end" "', terms: ['the end'], ignored: ['go', 'to'] },
  { text: '日本語 日本', terms: ['日本語'], ignored: ['日本'] },
  { text: 'e\u0301te 😀😀😀 e\u0301a', terms: ['e\u0301te', '😀😀😀'], ignored: ['e\u0301a'] },
  { text: 'a\0bc \uD800xy', terms: ['\uFFFDxy'], ignored: ['a', 'bc'] },
  { text: ' ', terms: [], ignored: [] },
])('$text asks for $terms', ({ text, terms, ignored }) => {
  expect(parseTranscriptQuery(text)).toEqual({ terms, ignored })
})

test('within a session the text is looked for as it stands', () => {
  expect(parseInSessionQuery(' go "to" it ')).toBe('go "to" it')
  expect(parseInSessionQuery(' go ')).toBeNull()
})
