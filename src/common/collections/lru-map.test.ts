/*
 * Checks eviction around pinned keys, and how long a held value lasts on a clock set by hand.
 */
import { expect, test } from 'vitest'
import { HoldOffMap } from './hold-off-map.ts'
import { LruMap } from './lru-map.ts'

test('the oldest key that is not pinned goes', () => {
  const map = new LruMap<string, { a?: number; b?: number }>(3)
  map.pin('pinned')
  for (const key of ['pinned', 'touched', 'old']) map.update(key, { a: 1 })
  map.touch('touched')
  // The fourth key exceeds the limit of 3. `pinned` is oldest but skipped, and `touched` was just
  // renewed, so `old` goes.
  map.set('new', {})
  map.update('touched', { b: 2 })
  expect([...map.entries()]).toEqual([
    ['pinned', { a: 1 }],
    ['new', {}],
    ['touched', { a: 1, b: 2 }],
  ])
})

test.each([
  [100, true],
  [101, false],
  [-1, false],
])('a value held for 100 ms, %i ms later: %s', (later, isHeld) => {
  let now = 1000
  const map = new HoldOffMap<string, true>(100, 5, { now: () => now })
  map.hold('key', true)
  now += later
  expect(map.isHeld('key')).toBe(isHeld)
})
