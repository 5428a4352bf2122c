import type { SyncRisk } from '#common/approvals/facts.ts'
import type { SyncOperation, SyncStatus } from '#common/git/branch-sync.ts'
import type { ComposeService } from '#backend/sync/compose/compose-service.ts'
import { describeApplyRisk } from '#backend/sync/engine/sync-state.ts'

export interface ObservedHead {
  /** Null when no branch is checked out. */
  branch: string | null
  headSha: string | null
  /** The branch that the call names. Its `sha` is null when there is no such branch. */
  named?: { branch: string; sha: string | null } | undefined
}

/** The prepared or applied sync of a branch, with what a person must know before it is applied or dropped. */
export interface PreparedSync extends SyncStatus {
  conflictedFiles?: number
  droppedCommits?: number
  mergeCommits?: number
}

/**
 * Brings the branches of one working copy up to date. Its errors say what to run next. Without a branch, the
 * checked-out one is meant.
 */
export interface SyncService {
  status(branch: string | undefined): Promise<PreparedSync>
  /**
   * Answers the status together with the target from which the checked-out branch is updated by default, or null when
   * it has none.
   */
  detect(): Promise<{ target: string | null }>
  run(request: {
    type: SyncOperation
    /** The branch to update from; empty for the branch's own target. */
    onto: string
    autoApply: boolean
    pushAfterUpdate: boolean
    guidance: string | undefined
  }): Promise<object>
  /** Applies the prepared result, and answers how the push went. */
  apply(branch: string | undefined, resultSha: string, pushAfterUpdate: boolean): Promise<object>
  rollback(branch: string | undefined): Promise<unknown>
  abort(branch: string | undefined): Promise<unknown>
}

/**
 * The engines behind the git tools, each for one working copy. Asking for an engine that can't be had fails with the
 * reason.
 */
export interface GitEngines {
  createSyncService(path: string): SyncService
  createComposeService(path: string): ComposeService
}

export interface GitToolServices extends GitEngines {
  /**
   * Reads what is checked out in a folder. Undefined when the folder is gone, and `not-a-repository` when it holds no
   * repository.
   */
  readHead(path: string, branch: string | undefined): Promise<ObservedHead | 'not-a-repository' | undefined>
}

/** The worst that applying or dropping the sync would do. Undefined when no sync is prepared. */
export function syncRiskOf(status: PreparedSync, action: 'apply' | 'abort'): SyncRisk | undefined {
  const { hasResolved, applied } = status
  if (!hasResolved) return undefined
  if (action === 'abort') return { reason: applied ? 'deletes-undo' : 'prepared-only' }
  const { reason, conflictedFiles, droppedCommits, mergeCommits } = describeApplyRisk(status)
  return {
    ...(reason !== 'unknown' && { reason }),
    ...(conflictedFiles && { conflictedFiles }),
    ...(droppedCommits && { droppedCommits }),
    ...(mergeCommits && { mergeCommits }),
  }
}
