/**
 * Locks worktrees that belong to tasks with git's own lock, whose reason names one of these tasks. Nothing here fails:
 * a worktree whose lock can't be handled stays usable.
 */
import { taskIdOfLockReason, taskLockReason } from '#common/git/worktree-lock-reason.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

interface LockContext {
  git: Pick<GitService, 'worktreeLockState' | 'worktreeLock' | 'worktreeUnlock' | 'getWorktreeLockReason'>
  db: AppDatabase
  logger: ScopedLogger
}

interface LockRequest {
  repoPath: string
  worktreePath: string
  worktreeId: string
  taskId: string
  /** Further tasks that leave the worktree at the same time. */
  retiring?: readonly string[]
}

/** Other tasks of the worktree, the oldest first. Archived tasks don't count. */
function listOtherHolders(db: AppDatabase, { worktreeId, taskId, retiring = [] }: LockRequest): string[] {
  const open = new Set(db.getTasksForWorktree(worktreeId).map((task) => task.taskId))
  return db.boundTaskIds(worktreeId).filter((id) => open.has(id) && id !== taskId && !retiring.includes(id))
}

async function lockFor(git: LockContext['git'], log: ScopedLogger, request: LockRequest, taskId: string) {
  const { repoPath, worktreePath } = request
  if (!(await git.worktreeLock(repoPath, worktreePath, taskLockReason(taskId))))
    log.warn('failed to lock worktree', { taskId, worktreePath })
}

/** Locks a worktree. To be called after it was added to a task. */
export async function claimWorktreeLock({ git, db, logger }: LockContext, request: LockRequest): Promise<void> {
  const { repoPath, worktreePath, taskId } = request
  const log = logger.child('claimWorktreeLock')
  try {
    const { locked, reason } = await git.worktreeLockState(repoPath, worktreePath)
    if (locked) {
      const holder = taskIdOfLockReason(reason)
      if (!holder || holder === taskId || listOtherHolders(db, request).includes(holder)) return
      await git.worktreeUnlock(repoPath, worktreePath)
    }
    await lockFor(git, log, request, taskId)
  } catch (err) {
    log.warn('failed to claim worktree lock', { taskId, worktreePath, err })
  }
}

/**
 * Releases a lock, or passes it to another task. To be called before a worktree is taken from its task, and when a task
 * is archived or deleted.
 */
export async function releaseWorktreeLock({ git, db, logger }: LockContext, request: LockRequest): Promise<void> {
  const { repoPath, worktreePath, taskId } = request
  const log = logger.child('releaseWorktreeLock')
  try {
    if (taskIdOfLockReason(await git.getWorktreeLockReason(repoPath, worktreePath)) !== taskId) return
    const [heir] = listOtherHolders(db, request)
    await git.worktreeUnlock(repoPath, worktreePath)
    if (heir) await lockFor(git, log, request, heir)
  } catch (err) {
    log.warn('failed to release worktree lock', { taskId, worktreePath, err })
  }
}
