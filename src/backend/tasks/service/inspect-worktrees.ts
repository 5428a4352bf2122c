/*
 * Takes the worktrees that a cleanup of the tasks would target, asks git about them one repository
 * at a time, and adds their pull requests. The answers are matched to tasks by position alone, so
 * both calls must keep the order and number of what they are given.
 */
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import { planWorktreeCleanup } from '../cleanup/cleanup-plan.ts'
import type { TaskParts } from './task-parts.ts'

/** What deleting the worktrees of each task would lose. Fails when that can't be found out for one of them. */
export async function inspectTasksWorktrees(
  { db, git, pullRequests }: Pick<TaskParts, 'db' | 'git' | 'pullRequests'>,
  taskIds: readonly string[],
): Promise<Record<string, WorktreeDeletionGuard[]>> {
  // An id given twice would otherwise have its worktrees inspected twice. Main worktrees and those
  // without a known path are left out.
  const places = [...new Set(taskIds)].flatMap((taskId) =>
    planWorktreeCleanup(db, taskId).targets.flatMap(({ registered, repoId, repoPath }) =>
      registered?.path && !registered.isMainWorktree ? [{ taskId, repoId, repoPath, path: registered.path }] : [],
    ),
  )
  const inspected: { taskId: string; guard: WorktreeDeletionGuard }[] = []
  for (const [repoId, own] of Map.groupBy(places, (place) => place.repoId)) {
    const asked = own.map(({ path, taskId }) => ({ path, excludeTaskId: taskId }))
    const outcomes = await git.worktreeInspectDeletions(own[0]!.repoPath, repoId, asked)
    outcomes.forEach((outcome, at) => {
      if (outcome.status === 'rejected') throw outcome.reason
      inspected.push({ taskId: own[at]!.taskId, guard: outcome.value })
    })
  }
  const guards = await pullRequests.withBranchPullRequests(inspected.map(({ guard }) => guard))
  // The position of a guard leads back to its task through `inspected`.
  const byTask = Map.groupBy(guards.entries(), ([at]) => inspected[at]!.taskId)
  return Object.fromEntries(taskIds.map((id) => [id, (byTask.get(id) ?? []).map(([, guard]) => guard)]))
}
