import type { BatchPlanItem, BatchUpdateOptions, BatchUpdateRun } from '#common/git/batch-update.ts'
import type {
  BranchConflicts,
  BranchInventory,
  DeleteLocalBranchOptions,
  LandedCheck,
} from '#common/git/branch-inventory.ts'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type {
  ReclaimAnswer,
  ReclaimOptions,
  ReclaimTarget,
  WorktreeInspection,
  WorktreeInventory,
} from '#common/git/worktree-inventory.ts'

/** Taking stock of worktrees and branches, cleaning them up, and updating many at once. */
export interface InventorySignatures {
  'git.inspectWorktreeDeletion': (
    repoPath: string,
    repoId: string,
    worktreePath: string,
    excludeTaskId?: string,
  ) => WorktreeDeletionGuard
  'git.reclaimWorktrees': (targets: ReclaimTarget[], options?: ReclaimOptions) => ReclaimAnswer
  'git.listWorktreeInventory': (options?: { forceRefresh?: boolean }) => WorktreeInventory
  /** Answers all at the end, and announces each as soon as it is known. Worktrees that are gone are left out. */
  'git.inspectWorktreeInventory': (worktreeIds: string[]) => WorktreeInspection[]
  'git.listBranchInventory': (repoId: string, options?: { pullRequests?: boolean }) => BranchInventory
  'git.checkBranchConflicts': (repoId: string, branch: string) => BranchConflicts
  'git.checkBranchLanded': (repoId: string, branch: string) => LandedCheck | null
  'git.deleteLocalBranch': (repoId: string, branch: string, opts?: DeleteLocalBranchOptions) => void
  /** `branch` is the name without its remote. */
  'git.deleteRemoteBranch': (repoId: string, branch: string, remote: string, opts?: { expected?: string }) => void
  'sync.planBatchUpdate': (repoId: string, worktreeIds: string[], options?: BatchUpdateOptions) => BatchPlanItem[]
  'sync.runBatchUpdate': (repoId: string, worktreeIds: string[], options?: BatchUpdateOptions) => BatchUpdateRun
  'sync.getLatestBatchUpdateRun': (repoId: string) => BatchUpdateRun | null
  'sync.pushBatchItem': (runId: string, worktreeId: string) => void
  'sync.rollbackBatchItem': (runId: string, worktreeId: string) => void
  'sync.dismissBatchUpdateRun': (runId: string) => void
}
