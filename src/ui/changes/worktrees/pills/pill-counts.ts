import type { StatusAnswer } from '#common/git/status.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { BranchComparison } from '#ui/work/git/sync-reads.ts'
import type { OwnPullRequest } from '#ui/changes/sync/status/own-pull-requests.ts'
import { countUncommitted, publishedUpstreamOf } from '#ui/work/git/branch-summary.ts'

/** What the pills of one worktree say. */
export interface PillCounts {
  uncommitted: number
  /** There is untracked work that the count leaves out. */
  uncountedFolders: boolean
  /** The commits that the target lacks. */
  commits: number
  /** The commits that are on no remote branch of its own. */
  unpushed: number
  /** Commits of the target that the branch lacks. */
  behind: number
  conflicts: boolean
  target: string | null
  /** False while the target is not compared yet, or could not be. */
  isCompared: boolean
  /** A reviewer of the branch's pull request asks for changes. */
  changesRequested: boolean
}

interface PillFacts {
  status: StatusAnswer | undefined
  detection: BranchComparison | undefined
  /** The branch's pull requests. */
  pullRequests?: readonly Pick<OwnPullRequest, 'merged' | 'reviewDecision'>[]
}

export function countPills({ status, detection, pullRequests = [] }: PillFacts): PillCounts {
  const { uncommittedFiles = 0, uncountedFolders = false } = status ? countUncommitted(status) : {}
  const { target = null, behind = 0, conflicts = false } = detection ?? {}
  // After a squash, the target has the same work in a commit of its own.
  const ahead = detection?.landed ? 0 : (detection?.ahead ?? 0)
  const isOnBranch = target !== null && !status?.detached
  return {
    uncommitted: uncommittedFiles,
    uncountedFolders,
    commits: target === null ? 0 : ahead,
    unpushed: status ? countUnpushed(status, target, ahead) : 0,
    behind: isOnBranch ? behind : 0,
    conflicts: isOnBranch && conflicts === true,
    target,
    isCompared: detection !== undefined,
    changesRequested: pullRequests.some(
      ({ merged, reviewDecision }) => !merged && reviewDecision === 'changes_requested',
    ),
  }
}

/** Without a remote branch of its own, all that the branch has of its own is only here. */
function countUnpushed(status: StatusAnswer, target: string | null, aheadOfTarget: number): number {
  if (status.detached) return 0
  if (publishedUpstreamOf(status, target) !== null) return status.ahead
  return target === null ? (status.aheadOfBase ?? 0) : aheadOfTarget
}

export const uncommittedText = (t: Translator, count: number, uncountedFolders: boolean): string =>
  count === 0 && uncountedFolders
    ? t('dashboard.preview.worktree.untrackedFolders')
    : t(uncountedFolders ? 'dashboard.preview.worktree.uncommittedAtLeast' : 'dashboard.preview.worktree.uncommitted', {
        count,
      })

/** In one line what a worktree holds, for whoever chooses between several. Undefined while nothing is known of that. */
export function summarizeForSwitcher(t: Translator, counts: PillCounts): string | undefined {
  const { uncommitted, uncountedFolders, commits, unpushed, behind, conflicts } = counts
  const target = counts.target ?? ''
  const parts = [
    (uncommitted > 0 || uncountedFolders) && uncommittedText(t, uncommitted, uncountedFolders),
    commits > 0 && t('dashboard.preview.worktree.commitsChip', { count: commits }),
    unpushed > 0 && t('dashboard.preview.worktree.switcherNotPushed', { count: unpushed }),
    behind > 0 && t('dashboard.preview.worktree.switcherBehind', { count: behind, target }),
    conflicts && t('dashboard.preview.worktree.switcherConflict', { target }),
  ].filter((part) => part !== false)
  if (parts.length > 0) return parts.join(', ')
  return counts.isCompared ? t('dashboard.preview.worktree.switcherNoChanges') : undefined
}
