/*
 * Checks which order keys a move writes, by applying them to a small list and comparing the order
 * that results. Null stands for a move that changes nothing, undefined for one that can't be done.
 */
import { expect, test } from 'vitest'
import type { OrderAnchor } from '#common/tasks/organising.ts'
import { manualOrderKeysForMoves } from './manual-order.ts'

const tasks = [
  { id: 'a', manualOrder: 'B' },
  { id: 'b', manualOrder: 'D' },
  { id: 'c', manualOrder: 'F' },
  { id: 'd', manualOrder: 'H' },
  { id: 'new' },
]

/**
 * A new key wins over the old one. A task with neither gets '~', which sorts behind the letters,
 * so it comes last.
 */
const orderAfter = (keys: ReadonlyMap<string, string>) =>
  tasks
    .map(({ id, manualOrder }) => ({ id, key: keys.get(id) ?? manualOrder ?? '~' }))
    .toSorted((one, other) => (one.key < other.key ? -1 : 1))
    .map(({ id }) => id)
    .join(' ')

// For d, b, c after a, the present keys H, D, F don't rise, so new ones are needed; b, c, d have
// D, F, H, which rise from B and may stay.
test.each<{ name: string; moved: string[]; anchor: OrderAnchor; order: string | null | undefined }>([
  { name: 'a task goes behind the last one', moved: ['a'], anchor: { after: 'd' }, order: 'b c d a new' },
  { name: 'a task goes before the first one', moved: ['d'], anchor: { before: 'a' }, order: 'd a b c new' },
  { name: 'a task that nobody has placed gets a key', moved: ['new'], anchor: { after: 'a' }, order: 'a new b c d' },
  { name: 'nothing changes for a task that stands there', moved: ['b'], anchor: { after: 'a' }, order: null },
  { name: 'nothing changes for tasks in their order', moved: ['b', 'c', 'd'], anchor: { after: 'a' }, order: null },
  { name: 'several tasks get another order', moved: ['d', 'b', 'c'], anchor: { after: 'a' }, order: 'a d b c new' },
  { name: 'a task without a place is no anchor', moved: ['a'], anchor: { after: 'new' }, order: undefined },
  { name: 'an unknown task has no place', moved: ['gone'], anchor: { after: 'a' }, order: undefined },
  { name: 'a task is no anchor of itself', moved: ['a'], anchor: { before: 'a' }, order: undefined },
  { name: 'a group is no anchor of itself', moved: ['a', 'b'], anchor: { after: 'b' }, order: undefined },
])('$name', ({ moved, anchor, order }) => {
  const keys = manualOrderKeysForMoves(tasks, moved, anchor)
  // `&&` lets null and undefined through unchanged, so that the two outcomes stay distinct.
  expect(keys && orderAfter(keys)).toBe(order)
})
