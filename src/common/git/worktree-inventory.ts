import type { PullRequestStatus } from '#common/tasks/link-status.ts'
import type { BranchEvidence } from './branch-inventory.ts'
import type { ConflictForecast } from './branch-sync.ts'
import type { AgreedLoss } from './agreed-loss.ts'
import type { WorktreeDeletionGuard, WorktreeLoss } from './deletion-guard.ts'

/**
 * How much a worktree is in use, from the likeliest to be cleaned up to the least: `finished` has evidence that its
 * branch is done, `unclaimed` belongs to no open task, `in-task` does, and in an `active` one an agent runs.
 */
export type WorktreeActivity = 'finished' | 'unclaimed' | 'in-task' | 'active'

export type UpstreamState =
  /** `namesake`: the remote branch that it was pushed to all the same, as by a plain `git push`. */
  { kind: 'none'; namesake?: string } | { kind: 'gone' } | { kind: 'counts'; toPush: number; toPull: number }

export interface BaseCheck extends ConflictForecast {
  target: string
  behind: number
}

/** What takes a status and a trial merge to find out. These members replace those of the inventory's entry. */
export interface WorktreeInspection {
  worktreeId: string
  /** Until the worktree is inspected, its unpushed work is `unavailable`, so it never looks safe. */
  guard: WorktreeDeletionGuard
  baseCheck: BaseCheck | null
  inspectedAt: string | null
}

export interface WorktreeInventoryEntry extends WorktreeInspection {
  repoId: string
  repoName: string
  path: string
  branch: string | null
  /** The worktree has the branch that all others are measured against. */
  isBase: boolean
  activity: WorktreeActivity
  liveSessions: number
  lastActivityAt: string | null
  idleDays: number | null
  /** Null without a branch. */
  upstream: UpstreamState | null
  evidence: BranchEvidence[]
  /** Archived ones too. */
  taskIds: string[]
  pullRequests: { url: string; status: PullRequestStatus }[]
}

export interface WorktreeInventory {
  entries: WorktreeInventoryEntry[]
  /** Untrusted, vanished or damaged repositories, whose worktrees are missing above. */
  unreadableRepos: { repoId: string; code: string; error: string }[]
}

export interface ReclaimTarget {
  repoId: string
  worktreePath: string
}

const depthOf = ({ worktreePath }: ReclaimTarget) => worktreePath.split(/[\\/]/).length

/** A worktree goes only after those that lie in it. */
export const innerFirst = (targets: readonly ReclaimTarget[]): ReclaimTarget[] =>
  targets.toSorted((one, other) => depthOf(other) - depthOf(one))

export interface ReclaimOptions {
  /** The person accepted the loss, and that live sessions end. No lock is passed by it. */
  force?: boolean
  /**
   * What the person was shown of each worktree, by its id; `force` covers no more. Without it, `force` covers all that
   * is there.
   */
  agreed?: Record<string, AgreedLoss>
  deleteBranches?: boolean
}

export interface ReclaimedWorktree extends ReclaimTarget {
  worktreeId: string
  branchDeleted: boolean
  /** Why the branch stayed although it was to go. */
  branchError?: string
}

export type ReclaimSkip = { worktreePath: string } & (
  | { kind: 'main-worktree' | 'unlock-failed' }
  /** `programs`: what runs in terminals there. `agreed`: what somebody agrees to who is told of it. */
  | {
      kind: 'at-risk'
      worktreeId: string
      loss: WorktreeLoss[] | null
      liveSessions: number
      programs: string[]
      agreed: AgreedLoss
    }
  | { kind: 'locked'; reason: string | null; orvaneTask: boolean }
  | { kind: 'failed'; error: string }
)

export interface ReclaimAnswer {
  removed: ReclaimedWorktree[]
  skipped: ReclaimSkip[]
}
