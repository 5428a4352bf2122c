import { isSameCommit } from './revisions.ts'

/** `staleTask`: the task that took the lock is archived or gone. `ownTask`: the task that asks holds it. */
export interface WorktreeLock {
  kind: 'task' | 'ownTask' | 'staleTask' | 'foreign'
  reason: string | null
  task: { taskId: string; taskName: string } | null
}

/** A count is null where it could not be measured. */
export type UnpushedWork =
  | { kind: 'detached'; localCommits: number | null }
  /** `reason` is git's, where git was asked. */
  | { kind: 'unavailable'; reason?: string }
  | { kind: 'counts'; aheadBy: number | null }
  | { kind: 'no-upstream'; localCommits: number | null; landedOn?: string }

export interface GuardPullRequest {
  number: number
  url: string
  headSha: string | null
}

/** Files of a worktree that are kept for a while after it is deleted, and take up much space. */
export interface LargeRemains {
  names: string[]
  bytes: number
  /** There was no time to look at all files, so there may be more. */
  isAtLeast?: true
}

/** A mark of the content of each file that would be lost, by its name. Null where git can't tell what lies there. */
export type FileMarks = Record<string, string> | null

/** What deleting a worktree, or its branch too, would lose, and who would mind. */
export interface WorktreeDeletionGuard {
  repoId: string
  worktreeId: string
  worktreePath: string
  isMainWorktree: boolean
  /** Neither Orvane nor an agent made the worktree. */
  madeByHand?: true
  lock: WorktreeLock | null
  otherTasks: { taskId: string; taskName: string }[]
  branch: string | null
  headSha: string | null
  uncommittedFiles: number
  fileMarks: FileMarks
  /** The uncommitted files that git ignores, and shows nowhere. */
  ignoredFiles?: string[]
  largeRemains?: LargeRemains
  unpushed: UnpushedWork
  openPullRequest?: GuardPullRequest
  /** A host has not said whether the branch has any. */
  pullRequestsUnknown?: true
  /** A merged pull request that covers the unpushed work. */
  mergedPullRequest?: GuardPullRequest & { baseBranch: string | null; baseRemotes: string[] }
}

export type WorktreeLoss =
  /** `files`: those that nobody has agreed to lose, where somebody has agreed to lose others. */
  | { kind: 'uncommitted'; count: number; ignored?: string[]; files?: string[] }
  | { kind: 'branchLoss'; count: number }
  | { kind: 'detached'; count: number | null }
  | { kind: 'statusUnavailable'; reason?: string }
  | { kind: 'branchUnpublished' }

export type GuardedWork = Pick<
  WorktreeDeletionGuard,
  'uncommittedFiles' | 'ignoredFiles' | 'unpushed' | 'headSha' | 'openPullRequest' | 'mergedPullRequest'
>

/** Empty when the deletion is safe. What could not be read counts as a loss. */
export function listLosses(guard: GuardedWork, { deleteBranch }: { deleteBranch: boolean }): WorktreeLoss[] {
  const { uncommittedFiles: count, ignoredFiles: ignored } = guard
  const ofCommits = findCommitLoss(guard, deleteBranch)
  const ofFiles = { kind: 'uncommitted' as const, count, ...(ignored && { ignored }) }
  return [...(count > 0 ? [ofFiles] : []), ...(ofCommits ? [ofCommits] : [])]
}

/** The open pull request has all that the worktree has. */
export const coversHead = ({ headSha, openPullRequest }: Pick<GuardedWork, 'headSha' | 'openPullRequest'>): boolean =>
  isSameCommit(headSha, openPullRequest?.headSha)

function findCommitLoss(
  { unpushed, headSha, openPullRequest, mergedPullRequest }: GuardedWork,
  deleteBranch: boolean,
): WorktreeLoss | undefined {
  if (unpushed.kind === 'unavailable')
    return { kind: 'statusUnavailable', ...(unpushed.reason && { reason: unpushed.reason }) }
  const count = unpushed.kind === 'counts' ? unpushed.aheadBy : unpushed.localCommits
  if (count === 0) return undefined
  if (unpushed.kind === 'detached') return { kind: 'detached', count }
  if (!deleteBranch || mergedPullRequest || coversHead({ headSha, openPullRequest })) return undefined
  return count === null ? { kind: 'branchUnpublished' } : { kind: 'branchLoss', count }
}
