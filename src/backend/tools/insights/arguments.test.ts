/*
 * Checks how day and hour periods are worked out in the person's own time zone, and how a filter
 * text is matched to one value.
 */
import { expect, test } from 'vitest'
import { resolveFilterValue } from './filter-values.ts'
import { createPeriods } from './periods.ts'

/** A person in Auckland, whose back end runs elsewhere. */
const { formatDay, formatHour, periodOfDays, periodOfHours } = createPeriods('Pacific/Auckland')
/**
 * This instant is 04:20 UTC, and the fixed offset keeps the tests independent of the machine's
 * zone.
 */
const now = Date.parse('2026-05-30T16:20+12:00')

// By default the period is the seven full days before today, and today can be asked for by name. A
// start too far back is moved up and marked as clipped.
test.each([
  [{}, '2026-05-23', '2026-05-29', false],
  [{ from: '2026-05-30', to: '2026-05-30' }, '2026-05-30', '2026-05-30', false],
  [{ from: '2020-01-01' }, '2025-05-29', '2026-05-29', true],
])('%j is the days from %s to %s', (days, ...expected) => {
  // The end is exclusive, so one millisecond is taken off to land on the last day.
  const { start, end, clipped } = periodOfDays(days, now)
  expect([formatDay(start), formatDay(end - 1), clipped]).toEqual(expected)
})

test('a day on which the clocks change is as long as it is there', () => {
  // Clocks in Auckland go back an hour on this day, hence 25 hours.
  const { start, end } = periodOfDays({ from: '2026-04-05', to: '2026-04-05' }, now)
  expect((end - start) / 3_600_000).toBe(25)
})

test('a period that cannot be is refused', () => {
  // Without to, the period ends yesterday, which is before this from.
  expect(() => periodOfDays({ from: '2026-05-30' }, now)).toThrow('from must be on or before to.')
  expect(() => periodOfHours('2026-02-30 10:00', 1, now)).toThrow('is not a local hour')
  // At 16:20 the running hour ends at 17:00, the latest end allowed. Two hours back from there
  // start at 15:00.
  expect(() => periodOfHours('2026-05-30 18:00', 1, now)).toThrow('The latest is 2026-05-30 17:00.')
  expect(formatHour(periodOfHours(undefined, 2, now).start)).toBe('2026-05-30 15:00')
})

test('a filter takes an id, a name or an alias, and never guesses', () => {
  const values = Object.entries({ a: 'App', b: 'Web', c: 'web', d: 'Old (deleted)' }).map(([id, name]) => ({
    id,
    name,
  }))
  const resolve = (text: string) =>
    resolveFilterValue('repo', text, values, (alias) => (alias === 'shop' ? 'b' : undefined))
  // 'APP' matches despite its case, 'repo:c' picks an id outright, and 'old' finds the name marked
  // as deleted.
  expect(['a', 'APP', 'repo:c', 'shop', 'old', ''].map(resolve)).toEqual(['a', 'a', 'c', 'b', 'd', ''])
  expect(() => resolve('web')).toThrow('2 repos are named "web": Web (b), web (c).')
  expect(() => resolve('none')).toThrow('No repo is named "none".')
})
