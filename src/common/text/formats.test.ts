/*
 * Holds fixed examples for several independent text helpers, from dates and quoted paths to
 * template tokens and natural order. Clock and time zone are kept out of the results, so they are
 * the same wherever the tests run.
 */
import { expect, test } from 'vitest'
import { includeGettersInJson } from '../uncalled/getters-in-json.ts'
import { formatDate, formatRelativeTime } from './format-date.ts'
import { compareNaturally } from '../uncalled/natural-order.ts'
import { decodeQuotedPath } from './quoted-path.ts'
import { parseTemplateTokens } from '../uncalled/template-tokens.ts'

test.each([
  ['MMMM Do, YYYY h:mma', 'March 2nd, 2026 3:04 PM'],
  ['[Day] DD HH:mm:ss', 'Day 02 15:04:05'],
  ['medium', 'Mar 2, 2026'],
])('a date as %s', (format, text) => {
  // Built from local fields and formatted in local time, so the zone cancels out. Month 2 is
  // March.
  expect(formatDate(new Date(2026, 2, 2, 15, 4, 5), format)).toBe(text)
})

test.each([
  [-90_000, true, '1m'],
  [400, true, '0s'],
  [-86_400_000, false, 'yesterday'],
  [Number.NaN, false, ''],
])('a difference of %d ms', (difference, short, text) => {
  // With `now` at 0 the date is itself the difference.
  expect(formatRelativeTime(difference, short, 0)).toBe(text)
})

// `\303\251` are the two UTF-8 bytes of `é` in octal. `end` lies just behind the closing quote,
// and the emoji counts as two units.
test.each([
  [String.raw`"caf\303\251 \"😀\"\t" rest`, { value: 'café "😀"\t', end: 22 }],
  [String.raw`"unknown \q"`, undefined],
  ['"never closed', undefined],
])('the quoted path %s', (text, expected) => {
  expect(decodeQuotedPath(text, 0)).toEqual(expected)
})

test('tokens of a template carry their affixes and options', () => {
  // The array must match in length too, so the unclosed quote and what follows it yield no token.
  expect(parseTemplateTokens("${(author|10?)} x ${' - 'date|-}${'open}${lost}")).toMatchObject([
    {
      key: 'author',
      start: 0,
      end: 15,
      options: { prefix: '(', suffix: ')', truncateTo: 10, collapseWhitespace: true },
    },
    { key: 'date', options: { prefix: ' - ', suffix: undefined, truncateTo: undefined, padDirection: 'left' } },
  ])
})

test('numbers in texts are ordered by their value', () => {
  expect(['v10', 'v01', 'v2', 'v1', 'a'].toSorted(compareNaturally)).toEqual(['a', 'v1', 'v01', 'v2', 'v10'])
})

test('the JSON form of a model holds its inherited getters', () => {
  class Item {
    number = 7
    get label() {
      return `#${this.number}`
    }
  }
  // Has no getter of its own, so `label` can only come from the parent's prototype.
  class Issue extends Item {}
  includeGettersInJson(Issue)
  expect(JSON.stringify(new Issue())).toBe('{"number":7,"label":"#7"}')
})
