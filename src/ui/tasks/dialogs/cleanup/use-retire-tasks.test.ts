/*
 * Checks how `inSteps` splits a long list of tasks, and that a shared worktree waits for the step
 * with its last task.
 */
import { expect, test } from 'vitest'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import { inSteps } from './use-retire-tasks.ts'

test('many tasks go in steps, and a worktree with the last of its tasks', () => {
  const taskIds = Array.from({ length: 40 }, (_, at) => `t${at}`)
  const shared = {
    worktreeId: 'shared',
    otherTasks: [{ taskId: 't39', taskName: '' }],
  } as Partial<WorktreeDeletionGuard>
  const steps = inSteps(taskIds, { deleteWorktrees: true, keepWorktreeIds: ['own'] }, [shared as WorktreeDeletionGuard])
  expect(steps.flatMap((step) => step.taskIds)).toEqual(taskIds)
  // `t39` is in the third step, so `shared` is held back in the first two. `own` was to be kept
  // from the start, and is in each step.
  expect(steps.map(({ options }) => options.keepWorktreeIds)).toEqual([['own', 'shared'], ['own', 'shared'], ['own']])
  expect(steps.every(({ options }) => options.untilCleaned)).toBe(true)
  expect(inSteps(taskIds, {}, [])).toEqual([{ taskIds, options: {} }])
})
