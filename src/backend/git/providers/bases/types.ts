import type { AheadOfBaseResult, BaseTier } from '#common/git/bases.ts'
import type { ConflictCheckResult } from '#common/git/conflict-check.ts'
import type { QmWriteOptions } from '#backend/git/config/types.ts'
import type { _GitBranch } from '#backend/git/records/branch.ts'
import type { GitBranchReference } from '#backend/git/records/reference.ts'
import type { PriorityOption } from '../refs/types.ts'

export interface BaseOptions extends PriorityOption {
  preferredTarget?: string
  skipUserTarget?: boolean
  /** Lets `getBaseBranchName` stand in for a detected merge target. */
  inferBase?: boolean
  getAssociatedPullRequest?: () => Promise<{ refs?: { base?: { branch?: string } }; stack?: unknown } | undefined>
  /** `remote` asks the preferred remote when no default branch is known here. */
  defaultBranch?: 'remote'
  getFallbackDefaultBranch?: () => Promise<string | undefined>
}

export interface BaseTarget {
  /** The ref as it was named: `main`, `origin/main` or a full ref. */
  ref: string
  forkPoint?: string
  /** The base was rewritten, and the fork point was found by comparing patches. */
  rewritten?: boolean
}

export interface MergeTarget extends BaseTarget {
  tier: BaseTier
}

/** The person's merge target, the detected one, the inferred base, the recorded base, and an editor's own key for it. */
export type StoredMergeKeys = readonly [
  user?: string,
  detected?: string,
  inferred?: string,
  recorded?: string,
  legacy?: string,
]

/** What an inference consulted beside refs. Null: consulted, and gave nothing. Absent: not consulted. */
export interface BaseInputs {
  stored?: StoredMergeKeys
  pullRequest?: string | null
  localDefault?: string | null
  remoteDefault?: { remote: string; name: string | null }
  fallbackDefault?: string | null
  /** Where the branch came from was not known, and the next checkout may tell. */
  evictOnCheckout?: boolean
}

export interface MergeTargetEntry extends BaseInputs {
  result: MergeTarget | undefined
  selfAtTip: boolean
  /** Every ref that was consulted, with its commit where it existed. */
  tips: ReadonlyMap<string, string | undefined>
  replaced: string
  shallow: string
  configKey: string | undefined
}

export interface BranchMergedStatus {
  merged: boolean
  /** The branch is an ancestor; each commit has an equivalent patch; its whole change is in the target's tree. */
  confidence?: 'highest' | 'high' | 'medium'
  /** Merged only into this local branch, which tracks the target. */
  localBranchOnly?: GitBranchReference
}

export interface StoredMergeTargets {
  getStoredUserMergeTargetBranchName(repoPath: string, branch: string): Promise<string | undefined>
  getStoredDetectedMergeTargetBranchName(repoPath: string, branch: string): Promise<string | undefined>
  /** The person's, else the detected one; only a name that still resolves. */
  getStoredMergeTargetBranchName(
    repoPath: string,
    branch: string,
    options?: PriorityOption & { detectedOnly?: boolean },
  ): Promise<string | undefined>
  /** Without a name, clears it. */
  storeUserMergeTargetBranchName(repoPath: string, branch: string, name: string | undefined): Promise<void>
  /** The detected one. */
  storeMergeTargetBranchName(repoPath: string, branch: string, name: string, options?: QmWriteOptions): Promise<void>
  storeBaseBranchName(repoPath: string, branch: string, name: string, options?: QmWriteOptions): Promise<void>
  classifyMergeTarget(repoPath: string, name: string, signal?: AbortSignal): Promise<'local' | 'remote' | 'missing'>
}

export interface MergedStatusReads {
  /** Any doubt answers that it is not merged. */
  getBranchMergedStatus(
    repoPath: string,
    branch: _GitBranch,
    target: _GitBranch,
    signal?: AbortSignal,
  ): Promise<BranchMergedStatus>
  /** The full names of the branches that are ancestors of the target. Raises git's failure. */
  getMergedBranches(
    repoPath: string,
    target: string,
    options?: { remotes?: boolean },
    signal?: AbortSignal,
  ): Promise<Set<string>>
}

/** None of these touches the working tree or the index, and a failure is an answer. */
export interface ConflictPrediction {
  getPotentialMergeConflicts(
    repoPath: string,
    branch: string,
    target: string,
    signal?: AbortSignal,
  ): Promise<ConflictCheckResult>
  /** @uncalled */
  getPotentialApplyConflicts(
    repoPath: string,
    target: string,
    commits: readonly string[],
    options?: { stopOnFirstConflict?: boolean },
    signal?: AbortSignal,
  ): Promise<ConflictCheckResult>
  /** Predicts the conflicts of putting the worktree's uncommitted changes onto the target. @uncalled */
  getPotentialStashReapplyConflicts(
    repoPath: string,
    target: string,
    signal?: AbortSignal,
  ): Promise<ConflictCheckResult>
}

export interface BranchBases extends StoredMergeTargets, MergedStatusReads, ConflictPrediction {
  /**
   * What a branch is measured against, and how far ahead it is. Without a branch, HEAD is measured against the default
   * branch. Raises git's failure to count.
   */
  getAheadOfBase(
    repoPath: string,
    branch: string | undefined,
    options?: BaseOptions,
    signal?: AbortSignal,
  ): Promise<AheadOfBaseResult>
  /**
   * The previous answer, brought up to date after only the given refs moved, where their reflogs prove that this is
   * all there is to it. Otherwise nothing, and the caller measures again.
   */
  getAheadOfBaseAfterMove(
    repoPath: string,
    branch: string,
    previous: AheadOfBaseResult,
    moved: ReadonlySet<string>,
    signal?: AbortSignal,
  ): Promise<AheadOfBaseResult | undefined>
  getMergeTarget(
    repoPath: string,
    branch: string | undefined,
    options?: BaseOptions & { keepSelfAtTip?: boolean },
    signal?: AbortSignal,
  ): Promise<MergeTarget | undefined>
  /** What is recorded as the branch's base, else what the reflogs say that it came from. */
  getBaseBranchName(
    repoPath: string,
    branch: string,
    options?: PriorityOption,
    signal?: AbortSignal,
  ): Promise<string | undefined>
  /** The configuration that bases depend on, as one text to compare. */
  getAheadOfBaseConfigListing(repoPath: string, signal?: AbortSignal): Promise<string>
  /** For a branch that was created, renamed or deleted. */
  forgetBranchCreatedFrom(repoPath: string, branch: string): void
}
