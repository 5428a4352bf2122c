/*
 * Pins down what a drop by hand reports: the position among the section's cards, the list to adopt
 * as the new order, and whether an existing order would be replaced. Each case in the table
 * overrides parts of one shared context and drops `b` beside an anchor. The last test covers the
 * menu's steps, which yield such anchors.
 */
import { expect, test } from 'vitest'
import type { OrderAnchor } from '#common/tasks/organising.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { anchorForStep, placeManualOrderDrop, type ManualOrderContext } from './manual-order-drop.ts'

/**
 * The id doubles as title, name and stamps, so sorting by any of them gives the same alphabetical
 * order. The cast covers the fields left out.
 */
const row = (id: string, more: object = {}) =>
  ({
    id,
    title: id,
    task: { id, name: id, status: 'active', createdAt: id },
    sortStamp: id,
    ...more,
  }) as DashboardTaskRow
const [a, b, c, d, e, hidden] = ['a', 'b', 'c', 'd', 'e', 'hidden'].map((id) => row(id))
const launching = row('launching', { pendingLaunch: { kind: 'creating' } })
/**
 * `hidden` is a known row that no section shows. Its key `25` sorts as text between `2` and `3`,
 * so it belongs between `b` and `c`.
 */
const context = (more: Partial<ManualOrderContext>): ManualOrderContext => ({
  rows: [a!, b!, c!, d!, e!, hidden!],
  sections: [{ key: 'recent', items: [launching, a!, b!, c!, d!, e!] }],
  sort: 'manual',
  keys: { a: '1', b: '2', c: '3', d: '4', e: '5', hidden: '25' },
  ...more,
})

// Without `b` the others are `a`, `c`, `d`, `e`. Behind `d` makes `b` the fourth of five, before
// `d` the third. The adopted lists show the order before the move, so `b` still has its old place
// in them.
test.each<{ name: string; given?: Partial<ManualOrderContext>; anchor: OrderAnchor; expected: object }>([
  {
    name: 'a card goes behind the third of four others',
    anchor: { after: 'd' },
    expected: { position: 4, count: 5, adopt: null, replaces: false },
  },
  { name: 'a card goes before it', anchor: { before: 'd' }, expected: { position: 3, count: 5 } },
  {
    name: 'a tab without an order takes over what is shown, each task once and none that is still launched',
    given: { sort: 'name', keys: {} },
    anchor: { after: 'd' },
    expected: { adopt: ['a', 'b', 'c', 'd', 'e', 'hidden'], replaces: false },
  },
  {
    name: 'a search changes nothing for the tasks that it leaves out',
    given: { sort: 'name', keys: {}, sections: [{ key: 'recent', items: [b!, d!] }] },
    anchor: { after: 'd' },
    expected: { adopt: ['a', 'b', 'c', 'd', 'e', 'hidden'], replaces: false },
  },
  {
    name: 'an order by hand that differs is only replaced when the person agrees',
    given: { sort: 'name', keys: { b: '1', a: '2' } },
    anchor: { after: 'd' },
    expected: { replaces: true },
  },
  {
    name: 'beside a new task the whole order is taken over, and what is filtered out keeps its place',
    given: { keys: { a: '1', b: '2', c: '3', e: '5', hidden: '25' } },
    anchor: { after: 'd' },
    expected: { adopt: ['d', 'a', 'b', 'hidden', 'c', 'e'], replaces: false },
  },
])('$name', ({ given = {}, anchor, expected }) => {
  // `toMatchObject` checks only the fields that a case names.
  expect(placeManualOrderDrop(context(given), ['b'], 'recent', anchor)).toMatchObject(expected)
})

// For `a` the only card above is still launching, so `up` finds no anchor, and `top` means before
// `a`.
test('the menu moves a card by one, or to the top, and beside nothing that is gone or still launched', () => {
  const items = [launching, a!, b!, c!]
  expect(anchorForStep(items, 'b', 'up')).toEqual({ before: 'a' })
  expect(anchorForStep(items, 'b', 'down')).toEqual({ after: 'c' })
  expect(anchorForStep(items, 'c', 'top')).toEqual({ before: 'a' })
  expect(anchorForStep(items, 'a', 'up')).toBeNull()
  expect(placeManualOrderDrop(context({}), ['b'], 'recent', { after: 'gone' })).toBeNull()
})
