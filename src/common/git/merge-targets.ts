import type { NoBaseReason } from './bases.ts'

/** Where a branch left its base. `override` says what became of the target that was asked for. */
export type MergeBaseAnswer =
  | { sha: string; targetBranch: string; override: 'applied' | 'unusable' | null }
  | { sha: null; reason: NoBaseReason }

export type MergeTargetState =
  | { kind: 'unknown' }
  | {
      kind: 'known'
      /** The person's choice. */
      saved: string | null
      /** Recorded from a pull request. */
      detected: string | null
      /** The target that would be in force without the person's choice. */
      automatic: string | null
      effective: string | null
      /** The saved target no longer exists. */
      missing: boolean
    }

export type MergeTargetErrorCode = `merge-target-${'invalid' | 'unsupported' | 'timeout' | 'local' | 'not-found'}`

export type UpstreamErrorCode = `upstream-${'invalid' | 'not-found' | 'failed'}`

export interface BranchRenameRequest {
  /** The checked-out branch, as the person saw it. */
  expectedBranch: string
  newBranch: string
  renameRemote?: boolean
}
