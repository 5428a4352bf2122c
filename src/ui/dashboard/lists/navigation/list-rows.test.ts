/*
 * Checks how sections become a flat list of rows, where the left and right keys lead from a row,
 * and what is decided for a row that has moved. The row tests share one set of sections and turn
 * each row into a short name, so that a whole list or a target can be compared as text.
 */
import { expect, test } from 'vitest'
import { decideAnchoring } from './anchoring.ts'
import { headerArrowAction, listRowsOf, ownerHeaderIndex, type ListRow } from './list-rows.ts'

const items = (...ids: string[]) => ids.map((id) => ({ id }))
/**
 * The key of a nested group holds a line break, and `within` ties it to the group around it. The
 * group without items shows that a heading stays even with nothing below it.
 */
const sections = [
  { key: 'shop', items: items('a', 'b') },
  { key: 'shop\narchived', items: items('c'), within: { outerKey: 'shop', bucketKey: 'archived' } },
  { key: 'empty', items: [] },
  { key: 'docs', items: items('d') },
]
const rowsWith = (folded: string[], openIds: string[] = []) =>
  listRowsOf(sections, {
    isCollapsed: (key) => folded.includes(key),
    openIds: new Set(openIds),
    hasHeaders: true,
  })
const nameOf = (row: ListRow) => (row.kind === 'header' ? `[${row.groupKey.replace('\n', '/')}]` : row.id)

// With shop folded, a and b go and so does the heading of shop/archived; c stays because it is
// open.
test.each([
  { folded: [], open: [], names: '[shop] a b [shop/archived] c [empty] [docs] d' },
  { folded: ['shop\narchived'], open: [], names: '[shop] a b [shop/archived] [empty] [docs] d' },
  { folded: ['shop'], open: ['c'], names: '[shop] c [empty] [docs] d' },
])('with $folded folded the list shows $names', ({ folded, open, names }) => {
  expect(rowsWith(folded, open).map(nameOf).join(' ')).toBe(names)
})

const left = -1
const right = 1
// Left on an unfolded heading folds it; on a folded one it climbs to the outer heading, past the
// items b and a, which count as siblings.
test.each<{ from: string; direction: -1 | 1; to: string | null; folded?: string[] }>([
  { from: 'b', direction: left, to: '[shop]' },
  { from: 'c', direction: left, to: '[shop/archived]' },
  { from: '[shop/archived]', direction: left, to: 'toggle shop/archived' },
  { from: '[shop/archived]', direction: left, to: '[shop]', folded: ['shop\narchived'] },
  { from: '[shop]', direction: left, to: null, folded: ['shop'] },
  { from: '[shop]', direction: right, to: 'toggle shop', folded: ['shop'] },
  { from: '[shop]', direction: right, to: 'a' },
  { from: '[empty]', direction: right, to: null },
  { from: 'a', direction: right, to: null },
])('the key $direction on $from leads to $to', ({ from, direction, to, folded = [] }) => {
  const rows = rowsWith(folded)
  const action = headerArrowAction(
    rows,
    rows.findIndex((row) => nameOf(row) === from),
    direction,
  )
  const told = action?.kind === 'toggle' ? `toggle ${action.groupKey.replace('\n', '/')}` : action && nameOf(action.row)
  expect(told).toBe(to)
})

test('a row has no owner where another group lies between', () => {
  // Now d stands right below the heading of another group, where the search has to stop instead of
  // taking that heading as owner.
  const rows = rowsWith([]).filter((row) => nameOf(row) !== '[docs]')
  expect(ownerHeaderIndex(rows, rows.length - 1)).toBeNull()
})

test.each([
  { name: 'a row that stays', facts: { moved: false }, decision: null },
  { name: 'a row that was seen', facts: {}, decision: 'anchor' },
  { name: 'a row that was answered by mouse', facts: { leased: false }, decision: null },
  { name: 'a row at the end of the list', facts: { clamps: true }, decision: 'reveal' },
  { name: 'a row that was out of sight', facts: { wasInView: false }, decision: 'reveal' },
  { name: 'a row in another column', facts: { sameRun: false }, decision: 'reveal' },
])('$name: $decision', ({ facts, decision }) => {
  // These facts alone give 'anchor'; each case overrides at most one of them.
  const usual = { leased: true, moved: true, wasInView: true, sameRun: true, clamps: false }
  expect(decideAnchoring({ ...usual, ...facts })).toBe(decision)
})
