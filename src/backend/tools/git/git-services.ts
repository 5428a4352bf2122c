import type { SyncRisk } from '#common/approvals/facts.ts'
import type { SyncOperation, SyncStatus } from '#common/git/branch-sync.ts'
import type { ComposeService } from '#backend/sync/compose/compose-service.ts'
import { describeApplyRisk } from '#backend/sync/engine/sync-state.ts'

export interface ObservedHead {
  /** Null when detached. */
  branch: string | null
  headSha: string | null
  /** The branch that the call names; its `sha` is null when there is no such branch. */
  named?: { branch: string; sha: string | null } | undefined
}

/** A branch's prepared or applied sync, with what a person must know before it is applied or dropped. */
export interface PreparedSync extends SyncStatus {
  conflictedFiles?: number
  droppedCommits?: number
  mergeCommits?: number
}

/** Its errors say what to run next. Without a branch it is the one that is checked out. */
export interface SyncService {
  status(branch: string | undefined): Promise<PreparedSync>
  /** With the target from which the checked-out branch is updated by default; null when it has none. */
  detect(): Promise<{ target: string | null }>
  run(request: {
    type: SyncOperation
    /** Empty for the branch's own target. */
    onto: string
    autoApply: boolean
    pushAfterUpdate: boolean
    guidance: string | undefined
  }): Promise<object>
  /** Answers how the push went. */
  apply(branch: string | undefined, resultSha: string, pushAfterUpdate: boolean): Promise<object>
  rollback(branch: string | undefined): Promise<unknown>
  abort(branch: string | undefined): Promise<unknown>
}

/** The engines behind the tools, each for one working copy. Asking for one that cannot be had fails with the reason. */
export interface GitEngines {
  createSyncService(path: string): SyncService
  createComposeService(path: string): ComposeService
}

export interface GitToolServices extends GitEngines {
  /** Undefined when the folder is gone; `not-a-repository` when it holds none. */
  readHead(path: string, branch: string | undefined): Promise<ObservedHead | 'not-a-repository' | undefined>
}

/** The worst that applying or dropping the sync would do. Undefined when nothing is prepared. */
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
