/*
 * Checks three helpers for collections: the cache that evicts by use, the function that applies
 * one change to a list of rows, and the runner that limits how many operations are in flight. Each
 * row case starts from the same three rows and compares the result as joined text, id followed by
 * text.
 */
import { expect, test } from 'vitest'
import { LruCache } from './lru-cache.ts'
import { mapSettledWithConcurrency, type ItemTiming } from './map-settled.ts'
import { applyRowListChange, type RowListChange } from '../uncalled/row-list.ts'

test('a cache forgets what was not used for longest, by number and by weight', () => {
  const byNumber = new LruCache<string, number>({ maxEntries: 2 })
  byNumber.set('a', 1)
  byNumber.set('b', 2)
  // Reading `a` makes `b` the one unused for longest, so `c` pushes out `b`, although `a` was
  // stored first.
  byNumber.get('a')
  byNumber.set('c', 3)
  expect(['a', 'b', 'c'].filter((key) => byNumber.has(key))).toEqual(['a', 'c'])

  const byWeight = new LruCache<string, string>({
    maxEntries: 9,
    maxWeight: 10,
    maxEntryWeight: 6,
    weigh: (_key, text) => text.length,
  })
  byWeight.set('a', 'aaaa')
  byWeight.set('b', 'bbbb')
  byWeight.set('c', 'cccc')
  // Three texts of 4 weigh 12, more than 10, so `a` goes and 8 remain.
  expect([byWeight.size, byWeight.weight, byWeight.has('a')]).toEqual([2, 8, false])
  // With 9 characters it exceeds the 6 allowed for one entry. The old `b` is deleted before the
  // weighing, so the key ends up absent and only `c` is left.
  byWeight.set('b', 'too heavy')
  expect([byWeight.size, byWeight.weight, byWeight.has('b')]).toEqual([1, 4, false])
})

const [a, b, c] = ['a', 'b', 'c'].map((id) => ({ id, text: '' })) as [Row, Row, Row]
type Row = { id: string; text: string }

test.each<[string, RowListChange<Row>, string]>([
  ['a known row stays in its place', { kind: 'upsert', row: { id: 'b', text: '!' }, after: null }, 'a b! c'],
  ['a new row goes first', { kind: 'upsert', row: { id: 'x', text: '' }, after: null }, 'x a b c'],
  ['a new row follows another', { kind: 'upsert', row: { id: 'x', text: '' }, after: 'a' }, 'a x b c'],
  [
    'a new row whose neighbour is gone goes last',
    { kind: 'upsert', row: { id: 'x', text: '' }, after: 'z' },
    'a b c x',
  ],
  ['a removed row is gone', { kind: 'remove', id: 'b' }, 'a c'],
  ['a removed row comes back', { kind: 'restore', row: { id: 'x', text: '' }, index: 1 }, 'a x b c'],
  ['a row that is there is not restored', { kind: 'restore', row: { id: 'a', text: '!' }, index: 2 }, 'a b c'],
  ['named rows go first, once each', { kind: 'reorder', ids: ['c', 'z', 'a', 'c'] }, 'c a b'],
])('%s', (_name, change, expected) => {
  const rows = [a, b, c]
  expect(
    applyRowListChange(rows, change)
      .map(({ id, text }) => id + text)
      .join(' '),
  ).toBe(expected)
  // The change must give a new list and leave the one passed in as it was.
  expect(rows).toEqual([a, b, c])
})

test('runs a few operations at a time and answers in the order of the items', async () => {
  let running = 0
  let most = 0
  const timings: ItemTiming<number>[] = []
  const outcomes = await mapSettledWithConcurrency(
    [9, 8, 7, 6, 5, 4, 3, 2, 1, 0],
    4,
    async (item) => {
      most = Math.max(most, ++running)
      // Earlier items wait more turns, so among the first four, 6 finishes before 9. The answers
      // are in order only if they are placed by index.
      for (let turn = 0; turn < item; turn++) await Promise.resolve()
      running--
      if (item === 5) throw new Error('five')
      return item
    },
    (timing) => {
      timings.push(timing)
      // The error comes after the timing is recorded, and must not reach the caller or cost any
      // outcome.
      throw new Error('a measurement that fails')
    },
  )
  expect(most).toBe(4)
  expect(outcomes.map((outcome) => (outcome.status === 'fulfilled' ? outcome.value : 'failed'))).toEqual([
    9,
    8,
    7,
    6,
    'failed',
    4,
    3,
    2,
    1,
    0,
  ])
  expect(timings.find(({ item }) => item === 5)?.outcome).toBe('rejected')
  expect(await mapSettledWithConcurrency([], 4, () => 0)).toEqual([])
  // No worker would answer nothing at all, as if every item had been done.
  await expect(mapSettledWithConcurrency([1], 0, () => 0)).rejects.toThrow(RangeError)
})
