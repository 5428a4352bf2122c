/*
 * Checks which kind the dialog opens with, which links count as held and which kinds each mode
 * offers. The table of cases follows the order in which firstCategory decides.
 */
import { expect, test } from 'vitest'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { dialogCategories, firstCategory, heldUrls } from './categories.ts'
import { resourceCategories } from './dialog-input.ts'

/**
 * Facts are spread last, so a case can replace the live state. The cast stands for the fields that
 * are left out.
 */
const added = (facts: object, addedAt: string) => ({ bindingState: 'live', addedAt, ...facts }) as TaskResourceRecord
/**
 * The file and the note tie, the folder has a time that can't be parsed, and the link is newest
 * but archived, so the last two must not win.
 */
const newest = [
  added({ kind: 'file' }, '2026-01-02'),
  added({ kind: 'note' }, '2026-01-02'),
  added({ kind: 'folder' }, 'never'),
  added({ kind: 'link', linkKind: 'pr', bindingState: 'archived' }, '2026-02-02'),
]

test.each<{ name: string; requested?: string; remembered?: string; resources?: TaskResourceRecord[]; first?: string }>([
  { name: 'what was asked for', requested: 'pr', remembered: 'file', first: 'pr' },
  { name: 'what was used last, when the other is not offered', requested: 'gone', remembered: 'file', first: 'file' },
  { name: 'of what was added at the same time, what is listed first', resources: newest, first: 'note' },
  { name: 'the first of all in an empty task', resources: [], first: 'location' },
  { name: 'nothing while the task is read' },
])('the dialog begins with $name', ({ requested, remembered, resources, first }) => {
  expect(firstCategory({ requested, remembered, resources, kinds: resourceCategories })).toBe(first)
})

test('an issue that the task has put away can be found and added again', () => {
  const links = ['live', 'archived', 'removing'].map((state) =>
    added({ kind: 'link', url: state, bindingState: state }, '2026-01-02'),
  )
  // A link that is being removed still counts as held.
  expect(heldUrls(links)).toEqual(['live', 'removing'])
})

test('a composer is offered what it can stage', () => {
  expect(dialogCategories('collect').map(({ key }) => key)).toEqual(['location', 'issue', 'pr', 'link'])
  // Given keys set the order, and the unknown one is dropped.
  expect(dialogCategories('task', ['file', 'gone', 'note']).map(({ key }) => key)).toEqual(['file', 'note'])
})
