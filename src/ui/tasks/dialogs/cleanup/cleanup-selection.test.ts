/*
 * Checks which worktrees a clean-up picks, and what the back end is then asked for. One list of
 * guards, named after what sets them apart, goes through `cleanupSelection` with different choices
 * and decisions, and the result goes on to `cleanupOptions`.
 */
import { expect, test } from 'vitest'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import { cleanupOptions, cleanupSelection } from './cleanup-selection.ts'

/**
 * Without `facts`, the worktree holds nothing to lose: no changed files, no commits ahead, no lock
 * and no other task. `facts` is spread last, so it wins over these defaults.
 */
const guard = (worktreeId: string, facts: Partial<WorktreeDeletionGuard> = {}): WorktreeDeletionGuard => ({
  repoId: 'r',
  worktreeId,
  worktreePath: `/w/${worktreeId}`,
  isMainWorktree: false,
  lock: null,
  otherTasks: [],
  branch: worktreeId,
  headSha: 'a',
  uncommittedFiles: 0,
  fileMarks: {},
  unpushed: { kind: 'counts', aheadBy: 0 },
  ...facts,
})

const edits = { 'a.txt': 'mark', 'b.txt': 'mark' }
const guards = [
  guard('pushed'),
  guard('edited', { uncommittedFiles: 2, fileMarks: edits }),
  guard('unread', { unpushed: { kind: 'unavailable' } }),
  guard('ahead', { unpushed: { kind: 'counts', aheadBy: 3 } }),
  guard('shared', { otherTasks: [{ taskId: 'other', taskName: 'Other' }] }),
  guard('both', { otherTasks: [{ taskId: 'second', taskName: 'Second' }] }),
  guard('locked', { lock: { kind: 'foreign', reason: null, task: null } }),
]
const choices = { deleteWorktrees: true, deleteBranches: true, deleteRemoteBranches: false }

// `unread` is in none of the lists: a worktree whose commits could not be counted stays by
// default, whether its branch goes or not.
test.each<{ name: string; branches?: boolean; decisions?: [string, boolean][]; chosen: string[] }>([
  { name: 'only what holds no work', chosen: ['pushed', 'both'] },
  { name: 'commits too, when their branch stays', branches: false, chosen: ['pushed', 'ahead', 'both'] },
  { name: 'what the person has ticked', decisions: [['edited', true]], chosen: ['edited', 'pushed', 'both'] },
  {
    name: 'nothing that was cleared',
    decisions: [
      ['pushed', false],
      ['both', false],
    ],
    chosen: [],
  },
])('a clean-up deletes $name', ({ branches = true, decisions = [], chosen }) => {
  const chosenNow = { ...choices, deleteBranches: branches }
  // `second` goes as well, so it does not hold back `both`. The task `other` stays, and `shared`
  // with it.
  const selection = cleanupSelection(guards, ['first', 'second'], chosenNow, new Map(decisions))
  const ids = selection.rows.filter((row) => row.chosen).map((row) => row.guard.worktreeId)
  expect(ids.toSorted()).toEqual(chosen.toSorted())
  expect(selection.kept.map(({ worktreeId }) => worktreeId)).toEqual(['shared', 'locked'])
  const { deleteWorktrees, keepWorktreeIds, ...options } = cleanupOptions(selection, chosenNow, [])
  // With nothing chosen the key is missing, not false.
  expect(deleteWorktrees).toBe(chosen.length > 0 || undefined)
  // `head` is null even for `ahead`, which is chosen only in the case where its branch stays, so
  // no commits are given up.
  const agreed = chosen.map((id) => [id, { head: null, files: id === 'edited' ? edits : {} }])
  expect(options.confirmed).toEqual(chosen.length > 0 ? Object.fromEntries(agreed) : undefined)
  // `shared` and `locked` are expected here too, beside the rows that were not chosen.
  const staying = guards.map(({ worktreeId }) => worktreeId).filter((id) => !chosen.includes(id))
  expect(keepWorktreeIds?.toSorted()).toEqual(chosen.length > 0 ? staying.toSorted() : undefined)
})

test('a worktree that somebody made by hand stays, unless they tick it', () => {
  const own = guard('own', { madeByHand: true })
  const isChosen = (decisions: [string, boolean][]) =>
    cleanupSelection([own], ['first'], choices, new Map(decisions)).rows[0]!.chosen
  expect([isChosen([]), isChosen([['own', true]])]).toEqual([false, true])
})

test('nothing goes that was not asked for', () => {
  const selection = cleanupSelection(guards, ['first'], { ...choices, deleteWorktrees: false }, new Map())
  // These choices still say yes to worktrees. The result is empty because no row of the selection
  // is chosen.
  expect(cleanupOptions(selection, choices, [])).toEqual({})
})
