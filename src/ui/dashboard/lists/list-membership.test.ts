/*
 * Checks which tasks a clean-up offers, which it ticks at the start and which folds it opens, for
 * a plain group, a group with cells and a lane of a board.
 */
import { expect, test } from 'vitest'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { columnFoldKey } from './board/column-folds.ts'
import { planCleanup } from './list-membership.ts'

/**
 * Only the fields these cases need; the cast hides the rest from the type check.
 */
const row = (id: string, bucket: string) => ({ id, bucket, task: { status: 'active' } }) as DashboardTaskRow
const cell = (bucketKey: string, ...items: DashboardTaskRow[]) => ({
  key: `group ${bucketKey}`,
  items,
  within: { outerKey: 'group', bucketKey },
})
/**
 * The cells follow their group as sections of their own, and the group itself has no items, so its
 * candidates must come from the cells.
 */
const sections = [
  { key: 'alone', items: [row('quiet', 'recent'), row('asks', 'needs-attention')] },
  { key: 'group', items: [], outer: { members: [] } },
  cell('running', row('runs', 'running')),
  cell('done', row('done', 'done')),
]

test.each([
  {
    name: 'leaves out tasks that somebody works on',
    on: 'alone',
    folded: [],
    plan: { candidates: ['quiet', 'asks'], picked: ['quiet'], unfolds: [] },
  },
  {
    name: 'of a group shows all that stands in it',
    on: 'group',
    folded: ['group', 'group done'],
    plan: { candidates: ['runs', 'done'], picked: ['done'], unfolds: ['group', 'group done'] },
  },
  {
    name: 'of a lane leaves out folded columns',
    on: 'group',
    isBoard: true,
    folded: ['group', columnFoldKey('done')],
    plan: { candidates: ['runs'], picked: [], unfolds: ['group'] },
  },
])('a clean-up $name', ({ on, isBoard = false, folded, plan }) => {
  // A case's `folded` list stands in for the stored folds, with columns under their own kind of
  // key.
  expect(planCleanup(sections, on, { isBoard, isCollapsed: (key) => folded.includes(key) })).toEqual(plan)
})
