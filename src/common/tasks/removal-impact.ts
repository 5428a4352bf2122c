/*
 * Sums up what removing a worktree would lose, first as counts and flags, then as phrases for a
 * person to read. The phrases are built from the summary alone, so both agree as long as they get
 * the same inspection and the same `deleteBranch`, which counts as false when left out.
 */
import { listLosses, type WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'

type Inspection = Pick<
  WorktreeDeletionGuard,
  'unpushed' | 'uncommittedFiles' | 'otherTasks' | 'openPullRequest' | 'mergedPullRequest' | 'headSha'
>

/** What removing a worktree would lose. */
export interface WorktreeRemovalImpact {
  uncommittedFiles: number
  otherTasks: number
  branchCommits: boolean
  /**
   * Absent for a `branchUnpublished` loss, so `branchCommits` without a count does not mean zero.
   */
  branchCommitCount?: number
  statusUnknown: boolean
  detachedCommits: boolean
  /**
   * Left out when the loss has no count or a count of 0, though `detachedCommits` is still true
   * then.
   */
  detachedCommitCount?: number
}

export function summarizeWorktreeRemovalImpact(
  inspection: Inspection,
  { deleteBranch = false }: { deleteBranch?: boolean } = {},
): WorktreeRemovalImpact {
  const losses = listLosses(inspection, { deleteBranch })
  const ofBranch = losses.find(({ kind }) => kind === 'branchLoss' || kind === 'branchUnpublished')
  const detached = losses.find((loss) => loss.kind === 'detached')
  return {
    uncommittedFiles: inspection.uncommittedFiles,
    otherTasks: inspection.otherTasks.length,
    branchCommits: ofBranch !== undefined,
    ...(ofBranch?.kind === 'branchLoss' && { branchCommitCount: ofBranch.count }),
    statusUnknown: inspection.unpushed.kind === 'unavailable',
    detachedCommits: detached !== undefined,
    ...(detached?.count && { detachedCommitCount: detached.count }),
  }
}

/**
 * Empty when the summary shows no loss. Two uncommitted files and one other task, with nothing
 * else, give `2 uncommitted file(s)` and `1 other task(s) still bound to it`.
 */
export function describeWorktreeRemovalLoss(inspection: Inspection, options?: { deleteBranch?: boolean }): string[] {
  const impact = summarizeWorktreeRemovalImpact(inspection, options)
  const { uncommittedFiles, otherTasks, detachedCommitCount } = impact
  return [
    uncommittedFiles > 0 && `${uncommittedFiles} uncommitted file(s)`,
    otherTasks > 0 && `${otherTasks} other task(s) still bound to it`,
    impact.statusUnknown && 'anything it holds, since its status could not be read',
    impact.detachedCommits &&
      (detachedCommitCount
        ? `${detachedCommitCount} commit(s) only on its detached HEAD`
        : 'commits that may exist only on its detached HEAD'),
    impact.branchCommits && 'unpushed or local-only commits on the branch being deleted',
  ].filter((phrase) => phrase !== false)
}
