/*
 * Checks the plain functions behind the resource list: which cleanups are suggested, how a removal
 * is split into steps, and what the keys do. None of it draws anything, so small made-up records
 * are enough.
 */
import { expect, test } from 'vitest'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { cleanupSuggestions } from './cleanup-suggestions.ts'
import { partitionRemoval, removalSteps } from './removal-steps.ts'
import { moveInList, rangeBetween, resourceRowKeyAction } from './row-keys.ts'

/**
 * Only the facts that a test needs are given, hence the cast. They are spread last, so a test can
 * replace the `live` state, as `set-aside` does.
 */
const resource = (id: string, facts: object) => ({ id, bindingState: 'live', ...facts }) as TaskResourceRecord
const pr = (id: string, facts: object) =>
  resource(id, { kind: 'link', linkKind: 'pr', draft: null, merged: null, ...facts })

test('a task could do without what is merged, closed or gone', () => {
  const resources = [
    pr('merged', { status: 'closed', merged: true }),
    pr('merged-by-state', { status: 'merged' }),
    pr('closed', { status: 'closed' }),
    resource('issue', { kind: 'link', linkKind: 'issue', status: 'closed' }),
    resource('set-aside', { kind: 'link', linkKind: 'issue', status: 'closed', bindingState: 'archived' }),
    resource('file', { kind: 'file', onDisk: false }),
    resource('folder', { kind: 'folder', onDisk: true }),
  ]
  // `closed` is missing as it was never merged, `set-aside` as it is archived. The one folder is
  // still on the disk, so there is no `location` entry at all.
  expect(cleanupSuggestions(resources).map(({ key, group, ids }) => [key, group, ...ids])).toEqual([
    ['archive-merged', 'pr', 'merged', 'merged-by-state'],
    ['archive-closed', 'issue', 'issue'],
    ['remove-missing', 'file', 'file'],
  ])
})

test('only what can be held back is removed with a way back', () => {
  const resources = [
    resource('note', { kind: 'note' }),
    resource('copy', { kind: 'file', owned: true }),
    resource('file', { kind: 'file', owned: false }),
    resource('worktree', { kind: 'worktree' }),
    pr('found', {}),
  ]
  // The predicate stands in for the task's own search: only `found` would come back after a
  // removal.
  const parts = partitionRemoval(resources, ({ id }) => id === 'found')
  expect(parts.deleted.map(({ id }) => id)).toEqual(['note', 'copy'])
  // The first step joins what is deleted for good with what only leaves the task, the deleted ones
  // first.
  expect(removalSteps(parts)).toEqual([
    { hold: 'removed', ids: ['note', 'copy', 'file'] },
    { apply: 'removed', ids: ['worktree'] },
    { apply: 'archived', ids: ['found'] },
  ])
})

// `toString` guards against a lookup that would find what every plain object inherits. `Delete`
// with ctrl shows that a modifier can cancel a key's meaning.
test.each<{ key: string; shiftKey?: boolean; ctrlKey?: boolean; action: object | undefined }>([
  { key: 'ArrowDown', shiftKey: true, action: { kind: 'move', to: 'next', extend: true } },
  { key: 'F10', shiftKey: true, action: { kind: 'menu' } },
  { key: 'F10', action: undefined },
  { key: 'Enter', shiftKey: true, action: undefined },
  { key: 'Delete', action: { kind: 'remove' } },
  { key: 'Delete', ctrlKey: true, action: undefined },
  { key: 'toString', action: undefined },
])(
  '$key with shift $shiftKey and ctrl $ctrlKey means $action',
  ({ key, shiftKey = false, ctrlKey = false, action }) => {
    expect(resourceRowKeyAction({ key, shiftKey, ctrlKey, metaKey: false, altKey: false })).toEqual(action)
  },
)

test('keys move inside the list, and a selection reaches in both directions', () => {
  const ids = ['a', 'b', 'c', 'd']
  // The list does not wrap around: nothing comes before `a`. Without a current row, `next` starts
  // at the first.
  expect(moveInList(ids, 'a', 'previous')).toBeUndefined()
  expect(moveInList(ids, undefined, 'next')).toBe('a')
  // The range comes back in list order, although it was begun at the later end.
  expect(rangeBetween(ids, 'c', 'b')).toEqual(['b', 'c'])
})
