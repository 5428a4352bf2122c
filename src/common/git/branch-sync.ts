import type { ChangedFileStatus } from './diffs.ts'

/** Bringing one branch up to date with its target, as pages hear of it. */

/** A branch that another one can be updated from. */
export interface BaseCandidate {
  ref: string
  remote: boolean
  /** The branch is the repository's default one. */
  isDefault: boolean
}

export type SyncOperation = 'rebase' | 'merge'

/** Whether the updated branch is to be pushed, and how that went. */
export interface SyncPush {
  pushAfterUpdate?: boolean
  pushOutcome?: string
  pushError?: string
}

/** One conflict of a file, and what took its place. */
export interface ResolvedHunk {
  /** The line of the opening marker in the conflicted file, from 1. */
  startLine: number
  /** How many lines it took there, its markers among them. */
  blockLength: number
  ours: string
  theirs: string
  base?: string
  choice: 'ours' | 'theirs' | 'merged'
  result: string
  confidence?: number
  reason?: string
}

/** A file in a commit; without a path it doesn't exist there. */
export interface FileVersion {
  sha: string
  path?: string
}

/** How the conflicts of one file were decided. */
export interface SyncResolution {
  file: string
  /** `skipped` for a file that was left alone. */
  method: string
  confidence: number
  reasoning?: string
  reviewHint?: string
  versions?: Partial<Record<'base' | 'ours' | 'theirs' | 'result', FileVersion>>
  hunks?: ResolvedHunk[]
  commit?: { sha: string }
}

export interface SyncRunSummary {
  verdict: string
  needsReview: { file: string; reason: string; confidence?: number }[]
  prose?: string
}

/** How the conflicts of a prepared update were decided, for whoever looks at it before it is applied. */
export interface SyncReview {
  resolutions: SyncResolution[]
  summary?: SyncRunSummary
}

export type UnresolvedFile =
  | { file: string; reason: 'unreadable' | 'unmergeable' | 'no-markers' }
  | { file: string; reason: 'unresolved'; detail: string }

export interface SyncRunAnswer extends SyncPush, SyncReview {
  status: string
  applied: boolean
  operation: SyncOperation
  target: string
  errorReason?: string
  unresolvedFiles?: UnresolvedFile[]
  /** 0 to 100. */
  confidence: number
  stoppedAt?: string
  resultSha?: string
  /** The tip before the update. */
  previousSha?: string
}

/** A run that failed, for pages that didn't hear its answer. */
export interface FailedSyncRun {
  answer: SyncRunAnswer
  /** The commit that it was to update. What it says holds as long as the branch is there. */
  head: string
}

export interface SyncStatus extends SyncPush {
  failedRun?: FailedSyncRun
  locked: boolean
  branch: string
  hasBackup: boolean
  hasResolved: boolean
  /**
   * `backup`: a result is prepared and the branch is at its old tip. `resolved`: the branch holds the result. `modified`: it
   * has left both. `idle`: there is no result.
   */
  state: 'idle' | 'backup' | 'resolved' | 'modified'
  applied: boolean
  targetStale: boolean
  targetAhead?: number
  hasSupersededUndo: boolean
  ai?: boolean
  resultSha?: string
  previousSha?: string
  target: string | null
  /** An undo ran and was not recorded; `discarded` when its result is gone too. */
  review?: 'review' | 'discarded'
  operation?: SyncOperation
  /** The branch held all of its remote branch until a rebase, an update or an amendment wrote its commits anew. */
  upstreamInPreSyncHistory?: boolean
}

/** Whether an update would conflict, and in which files. */
export interface ConflictForecast {
  /** Whether there are conflicts. An unknown means that there may be some. */
  conflicts: boolean | 'unknown'
  files: string[]
  /** Why that is unknown. */
  unpredicted?: string
}

/** What a branch has of its own, and what an update would bring. */
export interface SyncDetection extends BranchDistance, ConflictForecast {}

export interface BranchDistance {
  /** Null when the branch has none; then there is nothing to tell. */
  target: string | null
  /** The commit that was compared with the target; null where there was nothing to compare. */
  head: string | null
  /** Commits that the target lacks. */
  ahead: number
  /** Commits that the branch lacks. */
  behind: number
  /** The branch's own changes. */
  diff: {
    files: number
    additions: number
    deletions: number
    paths: string[]
    renames: { from: string; to: string }[]
  } | null
}

/** How surely the branch's work is on its target already. */
export interface BranchLanded {
  confidence: 'highest' | 'high'
}

export interface LandedFile {
  path: string
  /** The earlier path of a renamed or copied file. */
  oldPath?: string
  status: ChangedFileStatus
  /** Unknown for binary files. */
  additions?: number
  deletions?: number
}

export interface LandedCommit {
  sha: string
  summary: string
  message: string
  author: string
  /** Milliseconds. */
  date: number
  stats?: { additions: number; deletions: number; files: number }
}

/** Commits of one pull request, or one that belongs to none. */
export interface LandedGroup {
  pullRequest: number | null
  title: string
  date: number
  commits: LandedCommit[]
  merge: boolean
  files: LandedFile[]
  /** Null when other commits lie between the group's. */
  range: { from: string; to: string } | null
}

/** What came onto the target since the branch left it. */
export interface LandedOnTarget {
  target: string
  mergeBaseSha: string
  targetTipSha: string
  total: number
  /** There are more commits than are listed. */
  truncated: boolean
  /** Milliseconds. */
  mergeBaseDate: number | null
  files: LandedFile[]
  groups: LandedGroup[]
}

export interface ConflictRegion {
  /** The line of the opening marker, from 1. */
  startLine: number
  ours: string[]
  theirs: string[]
}

export interface ConflictPreviewFile {
  file: string
  regions: ConflictRegion[]
  /** Short ids of the target's commits that touched the file. */
  commits: string[]
}

export interface SyncRunRequest {
  /** A rebase by default. */
  type?: SyncOperation
  target: string
  /** A model may resolve conflicts. */
  ai?: boolean
  /** The updated branch is pushed once it is applied. */
  push?: boolean
}

export type SyncProgressEvent =
  /** With the commit that a rebase was replaying. */
  | { type: 'conflict-stop'; commit?: { sha: string; message?: string } }
  | { type: 'resolution-start'; file: string }
  | { type: 'resolution-complete'; file: string; method: string; confidence: number }
  | { type: 'operation-complete' }

export type SyncProgress = SyncProgressEvent & { repoPath: string; branch: string }
