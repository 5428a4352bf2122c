/*
 * Puts the task service together from its parts. Edits, bindings and retirement come from their
 * own factories, and the remaining methods mostly pass `parts` on to a function. The use guard and
 * the queue of plans are created once per service, so that the methods which rely on them share
 * their state.
 */
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { planWorktreeCleanup } from '../cleanup/cleanup-plan.ts'
import { runWorktreeCleanup } from '../cleanup/cleanup-runner.ts'
import { bindTaskPlace } from '../places/bind-task-place.ts'
import { prepareRepoPlace } from '../places/prepare-repo-place.ts'
import { inspectTasksWorktrees } from './inspect-worktrees.ts'
import { createTaskBindings } from './task-bindings.ts'
import { createTaskEdits } from './task-edits.ts'
import { ensureTaskFolder } from './task-folders.ts'
import { withRepoWorktreeLock, type TaskParts } from './task-parts.ts'
import { createTaskRetirement } from './task-retirement.ts'
import type { TaskService } from './task-service.ts'
import { createTaskUseGuard } from './task-use-guard.ts'

export function createTaskService(parts: TaskParts): TaskService {
  const { db } = parts
  // Retirement gets this same guard, so it works with the holds that `holdTask` and
  // `createTaskWorktree` take. A second guard would not know of them.
  const guard = createTaskUseGuard(db)
  const plans = createKeyedQueue()

  return {
    ...createTaskEdits(parts),
    ...createTaskBindings(parts),
    ...createTaskRetirement(parts, guard),
    hasLeft: guard.hasLeft,
    holdTask: guard.holdTask,
    followSessionStart: guard.followStart,
    withPlannedPlaces: (taskId, work) => plans.run(taskId, work),
    ensureTaskFolder: (taskId) => ensureTaskFolder(parts, taskId),
    withRepoWorktreeLock: (repoPath, work) => withRepoWorktreeLock(parts, repoPath, work),

    async createTaskWorktree(taskId, config, provenance = {}) {
      // The hold lasts until the method ends, also when it throws. The `await` in the return
      // matters: without it the hold would be released while the worktree is still being prepared.
      using _held = guard.holdTask(taskId)
      // A missing `addedBy` counts as the user. Whatever else is given there makes the fetch
      // unattended.
      const fetchIntent = (provenance.addedBy ?? 'user') === 'user' ? 'user' : 'unattended'
      return await bindTaskPlace(parts, prepareRepoPlace, taskId, config, { fetchIntent }, provenance)
    },

    // The result has an entry for each id that was asked for, if only an empty list, so the lookup
    // can't miss.
    inspectTaskWorktrees: async (taskId) => (await inspectTasksWorktrees(parts, [taskId]))[taskId]!,
    inspectTasksWorktrees: (taskIds) => inspectTasksWorktrees(parts, taskIds),

    // The deletion itself marks each worktree reclaimed, and tells the tasks that are bound to it.
    reclaimAutomationWorktrees(taskId, worktreeIds, keepIfInUse) {
      const plan = planWorktreeCleanup(db, taskId)
      // Narrows the plan to the given worktrees. An id that the plan doesn't contain is ignored,
      // and the rest of the plan is passed on unchanged.
      const targets = plan.targets.filter(({ worktreeId }) => worktreeIds.includes(worktreeId))
      const quietly = { announceKept: false, announceFailures: false }
      return runWorktreeCleanup(
        parts,
        { ...plan, targets },
        { origin: 'automationRetention', ownerTaskId: taskId, keepIfInUse, ...quietly },
      )
    },
  }
}
