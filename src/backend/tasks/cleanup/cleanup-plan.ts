import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { Worktree } from '#backend/storage/tables/worktrees.ts'
import { findRepo } from '../service/task-parts.ts'

export interface CleanupTarget {
  repoPath: string
  repoId: string
  worktreeId: string
  registered?: Pick<Worktree, 'id' | 'path' | 'branch'> & { isMainWorktree: boolean }
  base: string | null
}

/** Taken before a task goes, so that its worktrees can be cleaned up afterwards. */
export interface CleanupPlan {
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
  return { taskId, taskName: db.getTaskName(taskId) ?? '', targets }
}

/** A worktree that several of the tasks share is left to the first of them. */
export function withoutRepeatedTargets(plans: readonly CleanupPlan[]): CleanupPlan[] {
  const seen = new Set<string>()
  return plans.map((plan) => ({
    ...plan,
    targets: plan.targets.filter(({ worktreeId }) => !seen.has(worktreeId) && seen.add(worktreeId)),
  }))
}
