import type { BatchOperation, BatchUpdateOptions, BatchUpdateRun } from '#common/git/batch-update.ts'
import type { ConflictForecast, SyncDetection } from '#common/git/branch-sync.ts'
import type { PushLease } from '#common/git/network.ts'
import type { PushLeaseAnswer } from '../network/push-lease.ts'

/** What a batch needs of the engine that updates one branch. */
export interface BranchSyncEngine {
  /** The state `backup` lasts while an applied sync can still be rolled back. */
  status(branch: string): Promise<{ locked: boolean; state: string; hasResolved: boolean }>
  /** Without a target, against the branch's own base. */
  detect(
    target: string | undefined,
    branch: string,
    operation: BatchOperation,
  ): Promise<Pick<SyncDetection, 'target' | 'behind' | 'ahead' | keyof ConflictForecast> | undefined>
  /** Applies the result at once and pushes nothing. Conflicts leave the branch as it was; other failures are raised. */
  update(request: { branch: string; operation: BatchOperation; onto: string }): Promise<'updated' | 'conflict'>
  /** Undoes the last update of the branch, unless its result is another one than the caller's. */
  rollback(branch: string, expectedResultSha: string | undefined): Promise<void>
}

export interface BatchWorktree {
  id: string
  path: string | null
  branch: string | null
  goneAt?: string | null
}

export interface Checkout {
  dirty: boolean
  detached: boolean
  branch: string | null
  headSha: string | null
}

export interface PublishCapture {
  remote: string
  remoteBranch: string
  /** The remote has a branch of that name already. */
  blocked: boolean
}

export interface BatchUpdatePorts {
  mainPath(repoId: string): string
  listWorktrees(repoId: string): BatchWorktree[]
  discoverUnregistered(repoId: string): Promise<BatchWorktree[]>
  readBranchTip(path: string, branch: string): Promise<string | undefined>
  branchCheckoutPath(path: string, branch: string): Promise<string | undefined>
  readCheckout(path: string): Promise<Checkout | undefined>
  branchHasUpstream(path: string, branch: string): Promise<boolean>
  sync(path: string): BranchSyncEngine
  /** `beforeSha` is the tip before the update, where that has run already. */
  capturePush(
    path: string,
    branch: string,
    sourceSha: string,
    operation: BatchOperation,
    beforeSha?: string,
  ): Promise<PushLeaseAnswer>
  capturePublish(path: string, branch: string): Promise<PublishCapture | undefined>
  push(path: string, branch: string, lease: PushLease & { localSha: string }, force: boolean): Promise<void>
  publish(path: string, branch: string, target: PublishCapture, sha: string): Promise<void>
  isLeaseRejection(error: unknown): boolean
  syncPreferences(repoId: string): Pick<BatchUpdateOptions, 'operation' | 'push'>
  emit(run: BatchUpdateRun): void
}

/** The options of a request over the repository's preferences. */
export type BatchSettings = Required<Omit<BatchUpdateOptions, 'pushTargets'>> & Pick<BatchUpdateOptions, 'pushTargets'>
