import type { TaskSummary } from './task-summary.ts'

/** What goes with a task that is archived or deleted. */
export interface ArchiveOptions {
  deleteWorktrees?: boolean
  deleteBranches?: boolean
  deleteRemoteBranches?: boolean
  /** The person has seen what would be lost. Without it, a worktree with work of its own stays. */
  confirmed?: boolean
  /** The person has seen that nothing would be lost with them. They go only while that holds, confirmed or not. */
  losslessWorktreeIds?: string[]
  keepWorktreeIds?: string[]
}

export interface TaskBatchResult {
  tasks: TaskSummary[]
  failures: { taskId: string; error: string }[]
}

/** `shared`: another task works in it. `in-use`: an agent does. */
export type KeptReason = 'uncommitted' | 'unpushed' | 'detached' | 'unavailable' | 'shared' | 'locked' | 'in-use'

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
  /** Those of its uncommitted files that git ignores, and shows nowhere. */
  ignoredFiles?: string[]
  remoteReason?: RemoteBranchKeptReason
  error: string
}

export interface WorktreeCleanupResult {
  deleted: (CleanedWorktree & { branchDeleted: boolean })[]
  kept: (CleanupFailure & { kept: KeptReason[] })[]
  failures: CleanupFailure[]
}
