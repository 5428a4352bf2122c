import type { AgreedLoss } from '#common/git/agreed-loss.ts'
import type { TaskSummary } from './task-summary.ts'

/** What goes with a task that is archived or deleted. */
export interface ArchiveOptions {
  deleteWorktrees?: boolean
  deleteBranches?: boolean
  deleteRemoteBranches?: boolean
  /**
   * What somebody was shown and has agreed to lose, by the ids of worktrees. What lies there beyond that keeps its
   * worktree, as all work does of which nobody was told. `true` comes from older pages and approvals, and covers
   * everything.
   */
  confirmed?: boolean | Record<string, AgreedLoss>
  /** The worktrees that `true` doesn't cover: the person has seen that nothing would be lost with them. */
  losslessWorktreeIds?: string[]
  keepWorktreeIds?: string[]
  /** Terminals in which something runs that the person was told of, and that may end. Others stay, with their worktree. */
  endedTerminalIds?: string[]
  /** Archiving many tasks answers once the worktrees of these are gone or kept, so that the person sees how far it is. */
  untilCleaned?: boolean
}

export interface TaskBatchResult {
  tasks: TaskSummary[]
  failures: { taskId: string; error: string }[]
}

/** `shared`: another task works in it. `in-use`: an agent does. `terminal`: something runs in a terminal there. */
export type KeptReason =
  | 'uncommitted'
  | 'unpushed'
  | 'detached'
  | 'unavailable'
  | 'shared'
  | 'locked'
  | 'in-use'
  | 'terminal'

/** `not-from-here`: the remote had the branch first. */
export type RemoteBranchKeptReason =
  | 'not-from-here'
  | 'open-pull-request'
  | 'pull-requests-unknown'
  | 'unpushed'
  | 'remote-ahead'
  | 'not-landed'
  | 'moved'
  | 'error'

interface CleanedWorktree {
  repoPath: string
  worktreeId: string
  worktreeName: string
}

export interface CleanupFailure extends CleanedWorktree {
  stage: 'sessions' | 'worktree' | 'branch' | 'remote-branch'
  /** Why the worktree was left on purpose. */
  kept?: KeptReason[]
  /** How many files, commits, tasks or agents those reasons are, where that is known. */
  keptCounts?: Partial<Record<KeptReason, number>>
  /** The uncommitted files that git ignores, and shows nowhere. */
  ignoredFiles?: string[]
  /** The files that nobody had seen when it was agreed that the worktree goes. */
  newFiles?: string[]
  remoteReason?: RemoteBranchKeptReason
  error: string
}

export interface WorktreeCleanupResult {
  deleted: (CleanedWorktree & { branchDeleted: boolean })[]
  kept: (CleanupFailure & { kept: KeptReason[] })[]
  failures: CleanupFailure[]
}
