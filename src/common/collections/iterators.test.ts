/*
 * Compares the two delimiter iterators on the same texts, and checks how strings are grouped by
 * length.
 */
import { expect, test } from 'vitest'
import { AsyncIterableDelimiterIterator, ChunkByStringLengthIterator, StringDelimiterIterator } from './iterators.ts'

test.each([
  { text: '', pieces: [] },
  { text: 'a||b||', pieces: ['a', 'b'] },
  { text: '||a||||cd', pieces: ['', 'a', '', 'cd'] },
])('"$text" splits the same whole and character by character', async ({ text, pieces }) => {
  expect([...new StringDelimiterIterator(text, '||')]).toEqual(pieces)
  // One character at a time puts every `||` across two chunks.
  async function* characters() {
    yield* text
  }
  expect(await Array.fromAsync(new AsyncIterableDelimiterIterator(characters(), '||'))).toEqual(pieces)
})

test('groups keep their length, and drop no text that is too long', () => {
  // With an overhead of 1, the first two cost 5 each and fill 10 exactly.
  const groups = new ChunkByStringLengthIterator(['aaaa', 'bbbb', 'c'.repeat(12), 'd'], 10, 1)
  expect([...groups]).toEqual([['aaaa', 'bbbb'], ['c'.repeat(12)], ['d']])
})
