/*
 * Checks how order keys are made and handed out, on bare keys and through a small in-memory list.
 * `listOf` builds that list on a plain record, which its writes change, and shows the order as a
 * string of ids. `moveNextTo` and `placeAmong` only answer keys, so their tests write them before
 * reading the order; `putFirst` writes for itself.
 */
import { expect, test } from 'vitest'
import { moveNextTo, orderKeysBetween, placeAmong, putFirst, type OrderedList } from './order-keys.ts'

function listOf(keys: Record<string, string>) {
  // Sorted anew at each call, so what `setKey` wrote counts at once.
  const sorted = () => Object.entries(keys).toSorted(([, a], [, b]) => (a < b ? -1 : 1))
  const besides = (skipped: ReadonlySet<string>) => sorted().flatMap(([id, key]) => (skipped.has(id) ? [] : [key]))
  const list: OrderedList = {
    keyOf: (id) => keys[id],
    keyBelow: (key, skipped) => besides(skipped).findLast((other) => other < key),
    keyAbove: (key, skipped) => besides(skipped).find((other) => other > key),
    entries: () => sorted().map(([id, key]) => ({ id, key })),
    setKey(id, key) {
      keys[id] = key
    },
  }
  return {
    list,
    order: () =>
      sorted()
        .map(([id]) => id)
        .join(''),
  }
}

test('between any two keys there are more, also after thousands of moves to one place', () => {
  const longest = [0, 0.5, 1, Math.random].map((place) => {
    const keys = orderKeysBetween(undefined, undefined, 3)
    for (let round = 0; round < 2000; round += 1) {
      const index = Math.round((typeof place === 'number' ? place : place()) * keys.length)
      const [key] = orderKeysBetween(keys[index - 1], keys[index], 1)
      keys.splice(index, 0, key!)
    }
    // The set drops duplicates and the sort mends a wrong order, so only distinct, rising keys
    // pass.
    expect(keys).toEqual([...new Set(keys)].sort())
    // At the end each further character lasts for 31 keys, `V` to `z`, so 2003 keys need about 65.
    return keys.at(-1)!.length
  })
  // Lists grow at their end; there the keys stay short.
  expect(longest[2]).toBeLessThan(80)
})

// In the first case `b` itself is passed over, so the bounds are `1` and `3`: `d` gets `2` and `b`
// gets `2V`.
test.each([
  { name: 'a group goes after its anchor in its own order', group: ['d', 'b'], anchor: { after: 'a' }, order: 'adbc' },
  { name: 'before the first member', group: ['c'], anchor: { before: 'a' }, order: 'cabd' },
  { name: 'after the last member', group: ['a', 'c'], anchor: { after: 'd' }, order: 'bdac' },
  {
    name: 'a group that stands there writes nothing',
    group: ['b', 'c'],
    anchor: { after: 'a' },
    order: 'abcd',
    moved: 0,
  },
  {
    name: 'a group cannot stand next to its own member',
    group: ['a', 'b'],
    anchor: { after: 'b' },
    order: 'abcd',
    moved: 0,
  },
  { name: 'an unknown member moves nobody', group: ['a', 'x'], anchor: { after: 'd' }, order: 'abcd', moved: 0 },
])('$name', ({ group, anchor, order, moved = group.length }) => {
  const { list, order: result } = listOf({ a: '1', b: '2', c: '3', d: '4' })
  const changes = moveNextTo(list, group, anchor)
  for (const [id, key] of changes) list.setKey(id, key)
  expect([result(), changes.size]).toEqual([order, moved])
})

test('members put first take over the keys that the list has; only changed ones are answered', () => {
  const { list, order } = listOf({ a: '1', b: '2', c: '3', d: '4' })
  // `x` is not in the list and drops out; `d` is fourth before and after, so its key isn't
  // answered.
  expect(putFirst(list, ['c', 'a', 'x'])).toEqual({ c: '1', a: '2', b: '3' })
  expect(order()).toBe('cabd')
  expect(putFirst(list, ['c'], new Map([['d', '0']]))).toEqual({ d: '0' })
  expect(order()).toBe('dcab')
})

// With `xcay`, `x` goes before `c`, the first id that the list has, and `y` behind `a`.
test.each([
  { ids: 'xabcdy', order: 'xabcdy' },
  { ids: 'dxyaz', order: 'azbcdxy' },
  { ids: 'xy', order: 'xyabcd' },
  { ids: 'xcay', order: 'aybxcd' },
  { ids: 'xcya', order: 'abxcyd' },
])('new members of $ids stand where they were shown, and the others stay', ({ ids, order: expected }) => {
  const { list, order } = listOf({ a: '1', b: '2', c: '3', d: '4' })
  const keys = placeAmong(list, ids.split(''))
  for (const [id, key] of keys) list.setKey(id, key)
  expect(order()).toBe(expected)
  // Equal keys might sort as expected too, but nothing would fit between them.
  expect(new Set(list.entries().map(({ key }) => key)).size).toBe(list.entries().length)
})
