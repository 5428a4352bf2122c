/*
 * Pins which texts are read as a time, which are refused with null, and that a locale's own way of
 * writing the time can be read back.
 */
import { expect, test } from 'vitest'
import { dayPeriodWords, parseTimeText } from './time-text.ts'

test.each<readonly [string, string | null]>([
  ['   ', ''],
  ['7', '07:00'],
  ['123', '01:23'],
  ['0000', '00:00'],
  ['9.05', '09:05'],
  ['12am', '00:00'],
  ['12 P.M.', '12:00'],
  ['115p', '13:15'],
  ...['2400', '960', '123:30', '13pm', '0am', '9 apples', 'am 9 pm', 'noon', '9:5'].map(
    (text) => [text, null] as const,
  ),
])('“%s” is %j', (text, expected) => {
  expect(parseTimeText(text, dayPeriodWords('en'))).toBe(expected)
})

// An hour after noon shows that the period's word was understood: without it, 1:05 would stay
// 01:05.
test.each(['es', 'ja', 'ko', 'hi'])('a time as %s writes it is understood', (locale) => {
  const written = new Intl.DateTimeFormat(locale, { timeStyle: 'short', hour12: true, timeZone: 'UTC' })
  expect(parseTimeText(written.format(Date.UTC(2026, 0, 1, 13, 5)), dayPeriodWords(locale))).toBe('13:05')
})

test('what is no locale has the built-in words', () => {
  expect(parseTimeText('1pm', dayPeriodWords('no locale'))).toBe('13:00')
})
