import { expect, test } from 'vitest'
import { resolveFilterValue } from './filter-values.ts'
import { formatDay, formatHour, periodOfDays, periodOfHours } from './periods.ts'

const now = new Date(2026, 4, 30, 16, 20).getTime()

test.each([
  [{}, '2026-05-23', '2026-05-29', false],
  [{ from: '2026-05-30', to: '2026-05-30' }, '2026-05-30', '2026-05-30', false],
  [{ from: '2020-01-01' }, '2025-05-29', '2026-05-29', true],
])('%j is the days from %s to %s', (days, ...expected) => {
  const { start, end, clipped } = periodOfDays(days, now)
  expect([formatDay(start), formatDay(end - 1), clipped]).toEqual(expected)
})

test('a period that cannot be is refused', () => {
  expect(() => periodOfDays({ from: '2026-05-30' }, now)).toThrow('from must be on or before to.')
  expect(() => periodOfHours('2026-02-30 10:00', 1, now)).toThrow('is not a local hour')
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
  expect(['a', 'APP', 'repo:c', 'shop', 'old', ''].map(resolve)).toEqual(['a', 'a', 'c', 'b', 'd', ''])
  expect(() => resolve('web')).toThrow('2 repos are named "web": Web (b), web (c).')
  expect(() => resolve('none')).toThrow('No repo is named "none".')
})
