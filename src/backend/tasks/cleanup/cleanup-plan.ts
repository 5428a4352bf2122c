import { randomUUID } from 'node:crypto'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { Worktree } from '#backend/storage/tables/worktrees.ts'
import { findRepo } from '../service/task-parts.ts'
import type { RemoteBranchPlan } from './remote-branch.ts'

export interface CleanupTarget {
  repoPath: string
  repoId: string
  worktreeId: string
  registered?: Pick<Worktree, 'id' | 'path' | 'branch'> & { isMainWorktree: boolean }
  base: string | null
  /**
   * Set when the worktree's removal has begun. Git may no longer know the worktree, while its branches are still there.
   */
  removal?: Pick<WorktreeDeletionGuard, 'branch' | 'headSha' | 'mergedPullRequest'> & { remotePlan?: RemoteBranchPlan }
}

/**
 * The worktrees to clean up with a task. It is made before the task is deleted, so that they are still known
 * afterwards.
 */
export interface CleanupPlan {
  id: string
  taskId: string
  taskName: string
  targets: CleanupTarget[]
}

export function planWorktreeCleanup(db: AppDatabase, taskId: string): CleanupPlan {
  const targets = db.getTaskWorktreeEntries(taskId).flatMap(({ repoId, worktreeId, goneAt }) => {
    const repo = findRepo(db, repoId)
    if (!repo || goneAt) return []
    const row = db.getWorktree(worktreeId)
    const registered = row && { id: row.id, path: row.path, branch: row.branch, isMainWorktree: row.isMain }
    return { repoPath: repo.path, repoId, worktreeId, ...(registered && { registered }), base: row?.base ?? null }
  })
  return { id: randomUUID(), taskId, taskName: db.getTaskName(taskId) ?? '', targets }
}

/** A plan that keeps all worktrees. */
export const planNoCleanup = (taskId: string): CleanupPlan => ({ id: randomUUID(), taskId, taskName: '', targets: [] })

/** Plans in which each worktree occurs once. One that several of the tasks share stays in the first plan. */
export function withoutRepeatedTargets(plans: readonly CleanupPlan[]): CleanupPlan[] {
  const seen = new Set<string>()
  return plans.map((plan) => ({
    ...plan,
    targets: plan.targets.filter(({ worktreeId }) => !seen.has(worktreeId) && seen.add(worktreeId)),
  }))
}
