/*
 * Looks for the breadcrumb of a worktree found on disk and binds the worktree to the task of the
 * breadcrumb's session. The binding commits first and the breadcrumb is deleted last, so a failed
 * transaction leaves it in place for a later call.
 */
import { deleteBreadcrumb, findBreadcrumb } from '../session-hooks/breadcrumbs.ts'
import type { DiscoveryParts } from './discovery-parts.ts'

export interface DiscoveredWorktree {
  worktreeId: string
  worktreePath: string
  branch: string | null
  head: string | null
  isMainWorktree: boolean
  base: string | null
}

/** Gives a worktree that an agent made in its own shell to that agent's task. Answers the task. */
export async function bindDiscoveredWorktree(
  { db, logger, breadcrumbDir, claimLock, recordAsAgents }: DiscoveryParts,
  { id: repoId, path: repoPath }: { id: string; path: string },
  resolved: DiscoveredWorktree,
): Promise<string | undefined> {
  const { worktreeId, worktreePath, branch } = resolved
  const breadcrumb = await findBreadcrumb(breadcrumbDir, worktreePath)
  if (!breadcrumb) return undefined
  const { sessionId, name } = breadcrumb
  const createdBy = db.getWorktree(worktreeId)?.createdBy
  // A worktree recorded as made by the user joins no task, yet its breadcrumb is still deleted
  // below.
  const taskId = createdBy === 'user' ? undefined : (db.getSessionMetadata(sessionId)?.taskId ?? undefined)

  if (taskId) {
    try {
      db.transaction(() => {
        // Already bound: the transaction ends without writes, and the task is answered all the
        // same.
        if (db.boundTaskIds(worktreeId).includes(taskId)) return
        db.addTaskWorktree(taskId, repoId, worktreeId, branch, { addedBy: 'agent', sessionId })
        db.removeTaskPlannedPlace(taskId, repoId)
      })
    } catch (err) {
      const fields = { repoId, worktreeId, taskId, sessionId, err }
      logger.warn('failed to bind discovered worktree to task; leaving breadcrumb for retry', fields)
      return undefined
    }
    if (!resolved.isMainWorktree) void claimLock({ repoPath, worktreePath, worktreeId, taskId })
  }
  if (!createdBy) recordAsAgents(repoId, resolved, sessionId)
  await deleteBreadcrumb(breadcrumbDir, name)
  return taskId
}
