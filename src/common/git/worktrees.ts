import type { AgreedLoss } from './agreed-loss.ts'

/** One worktree as git lists it. */
export interface WorktreeEntry {
  /** The id of this path in this repository, for good: rows, tasks and tools key on it. */
  id: string
  repoId: string
  path: string
  /** Null while the head is detached. */
  branch: string | null
  /** Empty when unknown. */
  head: string
  isMainWorktree: boolean
  bare: boolean
}

/** A worktree that was moved, and so has another id. */
export interface MovedWorktree {
  former: Pick<WorktreeEntry, 'id' | 'path'>
  now: Pick<WorktreeEntry, 'id' | 'path'>
}

export interface WorktreeLockState {
  locked: boolean
  reason: string | null
}

/** A worktree on a new branch. */
export interface WorktreeCreateRequest {
  path: string
  branch: string
  baseBranch?: string
  /** The start point does not become the upstream. */
  noTrack?: boolean
}

/** A worktree on a branch that exists, here or on a remote. */
export interface WorktreeFromBranchRequest {
  path: string
  branch: string
  commitish?: string
  mode?: 'adopt-or-create-existing' | 'create-from-remote'
}

export interface WorktreeCreateAnswer {
  worktrees: WorktreeEntry[]
  /** A worktree that was at the path already was taken over. */
  adopted: boolean
  /** Where the files lie now that were at the path, though git no longer knew of them. */
  earlierFiles?: string
}

export interface WorktreeRecreateAnswer extends WorktreeCreateAnswer {
  /** The branch and its last commit were gone, so it was made anew. */
  branchRecreated: boolean
  /** Where the new branch starts; null for the current head. */
  branchBase?: string | null
}

/** The fork that a pull request comes from. */
export interface HeadRepository {
  owner: string
  cloneHttps?: string | null
  cloneSsh?: string | null
}

export interface PrLaunchInput {
  repoPath: string
  repoId: string
  headBranch: string
  headRepo?: HeadRepository | null
}

/** The worktree that has a pull request's branch checked out. */
export interface PrLaunchState {
  worktreeId: string
  worktreePath: string
  clean: boolean
  atRemoteHead: boolean
  modifiedCount: number
  untrackedCount: number
  /** Handed back with the choice to replace the worktree, which is refused when the state has changed since. */
  snapshotId: string
  fetchOk: boolean
}

export interface WorktreeDeleteOptions {
  /** The person confirmed the loss of what is not committed. That also passes the lock of any task. */
  force?: boolean
  /** What the person was shown; `force` covers no more. Without it, `force` covers all that is there. */
  agreed?: AgreedLoss
  /** The task from which it is deleted; its own lock is passed. */
  taskId?: string
  /** The person confirmed passing the lock, whoever holds it. */
  unlock?: boolean
}

export interface WorktreeDeleteFailedEvent {
  repoPath: string
  worktreePath: string
  branch: string | null
  error: string
  code: string
  lockReason?: string
}
