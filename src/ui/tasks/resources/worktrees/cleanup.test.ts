/*
 * Checks how a worktree is sorted for a clean-up and how several are gathered into a plan. The
 * table feeds worktreeCleanupState with variations of one entry that is free to go, so that a row
 * shows which rule wins when more than one could apply. The last test sends four entries through
 * planWorktreeCleanup and looks at where each ends up.
 */
import { expect, test } from 'vitest'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import { planWorktreeCleanup, worktreeCleanupState, type WorktreeCleanupEntry } from './cleanup-state.ts'

const worktree = { worktreeId: 'w', branch: 'cart', isMain: false, goneAt: null, repo: { id: 'r', name: 'Shop' } }
const guard: WorktreeDeletionGuard = {
  repoId: 'r',
  worktreeId: 'w',
  worktreePath: '/w',
  isMainWorktree: false,
  lock: null,
  otherTasks: [],
  branch: 'cart',
  headSha: 'a',
  uncommittedFiles: 0,
  fileMarks: {},
  unpushed: { kind: 'counts', aheadBy: 0 },
}
/**
 * Holds a worktree back by default, but no longer once otherTasks isn't empty or skipLocked is
 * false.
 */
const lock = { kind: 'foreign', reason: null, task: null } as const
const otherTasks = [{ taskId: 't', taskName: 'Other' }]
/**
 * Nothing stands in the way of this one: as it is, it comes out as 'guarded'.
 */
const free: WorktreeCleanupEntry = { worktree, repoKnown: true, guard, guardFailed: false, rootedSessions: 0 }
/**
 * The guard hasn't arrived. That alone means 'awaiting'; with guardFailed or giveUpWaiting it
 * becomes 'unavailable'.
 */
const unchecked = { ...free, guard: undefined }

// The rows follow the order of the checks in the function. The first three have 2 sessions as
// well, to show that main, gone and an unknown repository are decided before sessions count.
test.each<{ name: string; entry: WorktreeCleanupEntry; rules?: object; kind: string }>([
  {
    name: 'the main checkout stays, whoever works in it',
    entry: { ...free, worktree: { ...worktree, isMain: true }, rootedSessions: 2 },
    kind: 'main',
  },
  {
    name: 'a gone one is gone, with sessions or without',
    entry: { ...free, worktree: { ...worktree, goneAt: '2026' }, rootedSessions: 2 },
    kind: 'gone',
  },
  {
    name: 'without its repository nothing is known',
    entry: { ...free, repoKnown: false, rootedSessions: 2 },
    kind: 'unavailable',
  },
  { name: 'somebody works in it', entry: { ...free, rootedSessions: 2 }, kind: 'inUse' },
  { name: 'it is being checked', entry: unchecked, kind: 'awaiting' },
  { name: 'a failed check frees nothing', entry: { ...unchecked, guardFailed: true }, kind: 'unavailable' },
  { name: 'nor does one that takes too long', entry: unchecked, rules: { giveUpWaiting: true }, kind: 'unavailable' },
  {
    name: 'git knows better what the main checkout is',
    entry: { ...free, guard: { ...guard, isMainWorktree: true } },
    kind: 'main',
  },
  { name: 'a locked one is skipped', entry: { ...free, guard: { ...guard, lock } }, kind: 'locked' },
  {
    name: 'unless it is asked for',
    entry: { ...free, guard: { ...guard, lock } },
    rules: { skipLocked: false },
    kind: 'guarded',
  },
  { name: 'or another task keeps it', entry: { ...free, guard: { ...guard, lock, otherTasks } }, kind: 'guarded' },
])('of a worktree, $name', ({ entry, rules, kind }) => {
  expect(worktreeCleanupState(entry, rules).kind).toBe(kind)
})

test('a plan counts each worktree once, and keeps branches unless they are to go', () => {
  // One entry each for guarded, awaiting, in use and main. They share the id 'w', so entries
  // aren't merged by id.
  const { plan, held, mainWorktrees, awaiting } = planWorktreeCleanup([
    free,
    unchecked,
    { ...free, rootedSessions: 3 },
    { ...free, worktree: { ...worktree, isMain: true } },
  ])
  // Just the free entry reaches the deletion plan, hence one row. Branches aren't deleted by
  // default, which adds the second fate.
  expect(plan.rows.map(({ fates }) => fates.map(({ kind }) => kind))).toEqual([['clean', 'branchKept']])
  const place = { worktreeId: 'w', branch: 'cart', repoId: 'r' }
  expect({ held, mainWorktrees, awaiting }).toEqual({
    held: [{ ...place, reason: 'inUse', sessions: 3 }],
    mainWorktrees: [place],
    awaiting: 1,
  })
})
