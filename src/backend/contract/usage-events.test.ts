/*
 * Checks that an event name must match exactly, and that a field with an unfit value is dropped
 * whole while its neighbours stay.
 */
import { expect, test } from 'vitest'
import { cleanUsageData, isUsageEventName } from './usage-events.ts'

test('an event is known by its exact name only', () => {
  expect(['repoAdded', 'RepoAdded', 'toString', undefined].map(isUsageEventName)).toEqual([true, false, false, false])
})

test('only plain fields leave the machine', () => {
  const kept = { source: 'menu', count: 2, first: true, target: null, slots: ['a', 1], timings: { fetch: 1.5 } }
  // The 51 empty strings are plain values, but one entry over the limit of 50.
  const dropped = {
    file: { path: '/home/me' },
    nested: [['a']],
    many: Array(51).fill(''),
    broken: NaN,
    absent: undefined,
  }
  expect(cleanUsageData({ ...kept, ...dropped })).toEqual(kept)
  expect(cleanUsageData('text')).toEqual({})
})
