import type {
  BranchLanded,
  ConflictPreviewFile,
  LandedOnTarget,
  SyncDetection,
  SyncOperation,
  SyncReview,
  SyncRunAnswer,
  SyncRunRequest,
  SyncStatus,
} from '#common/git/branch-sync.ts'

/** Bringing one branch up to date. Without a target, the branch's own is meant, and without a branch the checked-out one. */
export interface BranchSyncSignatures {
  /** The forecast of conflicts is for a rebase, unless the operation is named. */
  'sync.detect': (repoPath: string, target?: string | null, operation?: SyncOperation) => SyncDetection
  'sync.landed': (repoPath: string, target?: string | null) => BranchLanded | null
  /** Null without a target, or when the branch has nothing in common with it. */
  'sync.landedOnTarget': (repoPath: string, target?: string | null) => LandedOnTarget | null
  /** Null without a target, or when the branch has nothing in common with it. */
  'sync.incoming': (repoPath: string, target?: string | null) => LandedOnTarget | null
  'sync.conflictPreview': (repoPath: string, target?: string | null, operation?: SyncOperation) => ConflictPreviewFile[]
  'sync.status': (repoPath: string, branch?: string | null) => SyncStatus
  /** How the conflicts in the branch's result were decided; null when there were none. */
  'sync.review': (repoPath: string, branch?: string | null) => SyncReview | null
  'sync.run': (repoPath: string, params: SyncRunRequest) => SyncRunAnswer
  'sync.stop': (repoPath: string) => void
  /** Refused when the result is no longer the one that the person looked at. */
  'sync.apply': (
    repoPath: string,
    branch?: string | null,
    expectedResultSha?: string,
    expectedPushAfterUpdate?: boolean,
  ) => void
  'sync.undoApply': (repoPath: string, branch?: string | null, expectedResultSha?: string) => void
  'sync.rollback': (repoPath: string, branch?: string | null) => void
  'sync.abort': (repoPath: string, branch?: string | null) => void
}
