import { listLosses, type WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type {
  ReclaimAnswer,
  ReclaimedWorktree,
  ReclaimOptions,
  ReclaimSkip,
  ReclaimTarget,
} from '#common/git/worktree-inventory.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { isAtOrBelow } from '#backend/git/paths.ts'
import { requireRepo } from '../catalog/registry.ts'
import type { BranchInventoryService } from './branch-inventory.ts'
import type { InventoryParts } from './parts.ts'

/** Removes many worktrees from the disk, each behind its deletion guard. Their tasks can have them made again. */
export function createWorktreeReclaim(
  { db, git, logger, pullRequests, listLiveSessionPaths }: Omit<InventoryParts, 'lib' | 'events' | 'remoteAccess'>,
  branches: Pick<BranchInventoryService, 'deleteLocalBranch'>,
) {
  async function inspectWorktreeDeletion(
    ...args: Parameters<typeof git.worktreeInspectDeletion>
  ): Promise<WorktreeDeletionGuard> {
    const [guard] = await pullRequests.withBranchPullRequests([await git.worktreeInspectDeletion(...args)])
    return guard!
  }

  function findReasonToKeep(
    guard: WorktreeDeletionGuard,
    { worktreePath }: ReclaimTarget,
    { force, deleteBranches = false }: ReclaimOptions,
  ): ReclaimSkip | undefined {
    const { lock } = guard
    if (guard.isMainWorktree) return { worktreePath, kind: 'main-worktree' }
    if (lock && lock.kind !== 'staleTask') {
      // The lock itself names the task by its id alone.
      const reason = lock.task?.taskName ?? lock.reason
      return { worktreePath, kind: 'locked', reason, orvaneTask: lock.kind !== 'foreign' }
    }
    const losses = listLosses(guard, { deleteBranch: deleteBranches })
    const liveSessions = listLiveSessionPaths().filter((path) => isAtOrBelow(path, guard.worktreePath)).length
    if (force || (losses.length === 0 && liveSessions === 0)) return undefined
    return { worktreePath, kind: 'at-risk', loss: losses.length > 0 ? losses : null, liveSessions }
  }

  async function reclaim(target: ReclaimTarget, options: ReclaimOptions): Promise<ReclaimedWorktree | ReclaimSkip> {
    const { repoId, worktreePath } = target
    const repoPath = requireRepo(db, repoId).path
    const guard = await inspectWorktreeDeletion(repoPath, repoId, worktreePath)
    const skip = findReasonToKeep(guard, target, options)
    if (skip) return skip
    try {
      if (guard.lock) await git.worktreeUnlock(repoPath, worktreePath)
    } catch (err) {
      logger.warn('unlocking a worktree to reclaim it failed', { worktreePath, err })
      return { worktreePath, kind: 'unlock-failed' }
    }
    await git.worktreeDelete(repoPath, repoId, worktreePath, { force: options.force, reclaim: true })

    const { worktreeId, branch, headSha } = guard
    const removed = { repoId, worktreePath, worktreeId, branchDeleted: false }
    if (!options.deleteBranches || !branch || !headSha) return removed
    const unlessLost = !options.force && !guard.mergedPullRequest
    return branches.deleteLocalBranch(repoId, branch, { force: true, expected: headSha, unlessLost }).then(
      () => ({ ...removed, branchDeleted: true }),
      (err: unknown) => ({ ...removed, branchError: errorMessage(err) }),
    )
  }

  return {
    inspectWorktreeDeletion,

    async reclaimWorktrees(targets: readonly ReclaimTarget[], options: ReclaimOptions = {}): Promise<ReclaimAnswer> {
      const answer: ReclaimAnswer = { removed: [], skipped: [] }
      // One after another: a branch may be safe to delete only because the one before it holds the same commits.
      for (const target of new Map(targets.map((one) => [one.worktreePath, one])).values()) {
        const outcome = await reclaim(target, options).catch((err: unknown): ReclaimSkip => ({
          worktreePath: target.worktreePath,
          kind: 'failed',
          error: errorMessage(err),
        }))
        if ('kind' in outcome) answer.skipped.push(outcome)
        else answer.removed.push(outcome)
      }
      return answer
    },
  }
}
