/** Bringing one branch up to date with its target, as pages hear of it. */

/** A branch that another one can be updated from. */
export interface BaseCandidate {
  ref: string
  remote: boolean
  /** It is the repository's default branch. */
  isDefault: boolean
}

export type SyncOperation = 'rebase' | 'merge'

/** Whether the updated branch is to be pushed, and how that went. */
export interface SyncPush {
  pushAfterUpdate?: boolean
  pushOutcome?: string
  pushError?: string
}

/** How the conflicts of one file were decided. */
export interface SyncResolution {
  file: string
  /** `skipped` for a file that was left alone. */
  method: string
  confidence: number
  reasoning?: string
  reviewHint?: string
  versions?: unknown
  hunks?: unknown[]
  commit?: { sha: string }
}

export interface SyncRunSummary {
  verdict: string
  needsReview: { file: string; reason: string; confidence?: number }[]
  prose?: string
}

export type UnresolvedFile =
  | { file: string; reason: 'unreadable' | 'unmergeable' | 'no-markers' }
  | { file: string; reason: 'unresolved'; detail: string }

export interface SyncRunAnswer extends SyncPush {
  status: string
  applied: boolean
  operation: SyncOperation
  target: string
  errorReason?: string
  unresolvedFiles?: UnresolvedFile[]
  resolutions: SyncResolution[]
  /** 0 to 100. */
  confidence: number
  stoppedAt?: string
  summary?: SyncRunSummary
  resultSha?: string
  /** The tip before the update. */
  previousSha?: string
}

export interface SyncStatus extends SyncPush {
  locked: boolean
  branch: string
  hasBackup: boolean
  hasResolved: boolean
  /** `backup`: a result is prepared and the branch is at its old tip. `resolved`: the branch holds the result. */
  state: 'idle' | 'backup' | 'resolved'
  applied: boolean
  targetStale: boolean
  targetAhead?: number
  hasSupersededUndo: boolean
  ai?: boolean
  resultSha?: string
  previousSha?: string
  target: string | null
  review?: unknown
  operation?: SyncOperation
  upstreamInPreSyncHistory?: boolean
}
