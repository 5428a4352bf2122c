/*
 * Checks how a read is cut to a limit of 7 characters in both directions, and that line cursors
 * survive being written and read back.
 */
import { expect, test } from 'vitest'
import { cutReadPage, readLineCursor, writeLineCursor } from './read-pages.ts'

const at = (line: number) => ({ source: 'orbiter', epoch: 3, line }) as const

// 'abc\ndef' is exactly 7 characters with its line break and still fits. A line of 10 characters
// keeps its last 7, '3456789', in either direction.
test.each([
  { lines: ['abc', 'def'], forward: true, text: 'abc\ndef', next: 12, truncated: false },
  { lines: ['abc', 'def', 'g'], forward: true, text: 'abc\ndef', next: 12, truncated: false },
  { lines: ['abc', 'def', 'g'], forward: false, text: 'def\ng', next: 13, truncated: true },
  { lines: ['0123456789', 'a'], forward: true, text: '3456789', next: 11, truncated: true },
  { lines: ['a', '0123456789'], forward: false, text: '3456789', next: 12, truncated: true },
])('$lines within 7 characters, forward: $forward', ({ lines, forward, next, ...expected }) => {
  const page = { lines, firstLine: at(10), nextLine: at(10 + lines.length), truncated: false }
  expect(cutReadPage(page, forward, 7)).toEqual({ ...expected, next: at(next) })
})

test('a cursor leads back to its mark, and one that was made up is refused', () => {
  for (const mark of [at(0), { source: 'mirror', line: 7 } as const])
    expect(readLineCursor(writeLineCursor(mark))).toEqual(mark)
  // The first has the right form but a number too large to be a count; the second has neither
  // form.
  for (const cursor of ['o99999999999999999999.1', '12'])
    expect(() => readLineCursor(cursor)).toThrow('not one terminal_read returned')
})
