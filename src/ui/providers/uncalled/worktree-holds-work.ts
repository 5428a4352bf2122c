import type { SyncDetection } from '#common/git/branch-sync.ts'
import type { WorkingTreeStatus } from '#common/git/status.ts'
import type { WorktreeSummary } from '#common/git/worktree-summary.ts'

interface WorktreeFacts {
  summary: Pick<WorktreeSummary, 'dirty'> | undefined
  /** Against the branch that it goes back to. */
  detected: Pick<SyncDetection, 'ahead'> | undefined
  detectFailed: boolean
  status:
    | Pick<WorkingTreeStatus, 'staged' | 'unstaged' | 'untracked' | 'untrackedFolders' | 'conflicted' | 'ahead'>
    | undefined
  statusError: boolean
  /** Git isn't asked in a folder that the person has not trusted. */
  statusUntrusted: boolean
}

/** Whether something would be lost, or be missed, with the worktree; `undefined` while that can't be told. */
export function worktreeHoldsWork(facts: WorktreeFacts): boolean | undefined {
  const { summary, detected, detectFailed, status, statusError, statusUntrusted } = facts
  const hasChanges =
    status &&
    [status.staged, status.unstaged, status.untracked, status.untrackedFolders, status.conflicted].some(
      (files) => files.length > 0,
    )
  const hasUnpushed = !detected && detectFailed && status !== undefined && status.ahead > 0
  if (summary?.dirty || (detected && detected.ahead > 0) || hasChanges || hasUnpushed) return true
  const isStatusKnown = status !== undefined || statusError || statusUntrusted
  return isStatusKnown && (detected !== undefined || detectFailed) ? false : undefined
}
