import type { ReturningWorktree } from '../worktrees/creation.ts'
import type { DiscoveryParts } from './discovery-parts.ts'

/** Finishes the worktrees that the last back end was making again, and puts back what lay only in the former ones. */
export async function finishReturns({ db, git, logger, aborted, claimLock }: DiscoveryParts): Promise<void> {
  for (const { id, details } of db.listCutOffWork<ReturningWorktree>('worktree-return')) {
    if (aborted.aborted) return
    const repo = db.getRepos().find((each) => each.id === details.repoId)
    if (!repo) db.endBegunWork(id)
    if (!repo?.trusted) continue
    try {
      const worktree = await git.worktreeFinishReturn(repo.path, details)
      const [{ taskId } = {}] = worktree ? db.getTasksForWorktree(worktree.id) : []
      if (!worktree || !taskId) continue
      await claimLock({ repoPath: repo.path, worktreePath: worktree.path, worktreeId: worktree.id, taskId })
    } catch (err) {
      logger.warn('a worktree that was being made again could not be finished', { path: details.path, err })
    }
  }
}
