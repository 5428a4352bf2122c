export type ConflictCheckFailure = 'unsupported' | 'noParent' | 'noMergeBase' | 'refNotFound' | 'other'

export interface PredictedConflict {
  repoPath: string
  branch: string
  target: string
  files: { path: string }[]
  /** The commits that conflict, where commits were checked one by one. */
  shas?: string[]
}

/** What a merge, or applying commits, would run into. `treeOid` is the tree that it would give, markers included. */
export type ConflictCheckResult =
  | { status: 'clean'; treeOid?: string }
  | { status: 'conflicts'; conflict: PredictedConflict; treeOid?: string; stoppedOnFirstConflict?: boolean }
  | { status: 'error'; reason: ConflictCheckFailure; message: string }
