/*
 * Checks the search within a line and the order of versions, each through its public function
 * alone. Expected ranges are start and end pairs in UTF-16 units with the end excluded, so an
 * emoji takes up two.
 */
import { expect, test } from 'vitest'
import { findInText, type FindOptions } from './find-in-text.ts'
import { compareVersions } from './version-order.ts'

test.each<[string, FindOptions, string, number[][]]>([
  ['a*', { regex: true }, 'baaa', [[1, 4]]],
  [
    'a*',
    {},
    'aa a* A*',
    [
      [3, 5],
      [6, 8],
    ],
  ],
  ['A', { matchCase: true }, 'aA', [[1, 2]]],
  ['cat', { wholeWord: true }, 'concatenate cat, cat_', [[12, 15]]],
  ['x', { wholeWord: true }, '𝒜x éx x', [[7, 8]]],
  [
    '.?',
    { regex: true },
    '😀b',
    [
      [0, 2],
      [2, 3],
    ],
  ],
])('%s with %o in "%s"', (query, options, line, expected) => {
  const finder = findInText(query, options)
  const found: number[][] = []
  // `void` makes the callback return undefined, which lets the search go on; only the test below
  // returns false.
  if (finder?.ok) finder.matchLine(line, (start, end) => void found.push([start, end]))
  expect(found).toEqual(expected)
})

test('stops when told to, finds nothing for nothing, and explains a pattern that is none', () => {
  const finder = findInText('a')
  const found: number[] = []
  // `push` returns the new length, so the second match gives 2 < 2, which is false and ends the
  // search.
  if (finder?.ok) finder.matchLine('aaaa', (start) => found.push(start) < 2)
  expect(found).toEqual([0, 1])
  expect(findInText('')).toBeNull()
  expect(findInText('(', { regex: true })).toEqual({
    ok: false,
    error: 'Invalid regular expression /(/giu: Unterminated group',
  })
})

test('versions follow each other as semantic versions do', () => {
  const ordered = [
    '0.9',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    'v1.0.0',
    '1.0.1',
    '1.10',
  ]
  // Compares every pair in both directions and each version with itself, so the sign must follow
  // from the places in the list alone.
  for (const [i, a] of ordered.entries()) {
    for (const [j, b] of ordered.entries()) expect([a, b, compareVersions(a, b)]).toEqual([a, b, Math.sign(i - j)])
  }
  expect(compareVersions('1.2', '1.2.0+build.7')).toBe(0)
  expect(compareVersions('2.1.3 (Claude Code)', '2.1.3')).toBe(0)
})
