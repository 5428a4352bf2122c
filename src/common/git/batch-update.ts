import type { PublishTarget } from './network.ts'

export type BatchOperation = 'rebase' | 'merge'

export interface BatchUpdateOptions {
  operation?: BatchOperation
  /** Pushes the updated items that have an upstream. */
  push?: boolean
  /** Publishes the items that have none. */
  publish?: boolean
  /** Where the preview said that each branch would go, by item id. */
  pushTargets?: Record<string, PublishTarget>
}

export type BatchSkipReason =
  | 'gone'
  | 'error'
  | 'checked-out'
  | 'dirty'
  | 'locked'
  | 'review-pending'
  | 'no-base'
  | 'conflict'

interface BatchItemFacts {
  /** A worktree's id, or the `branchItemId` of a branch that has no worktree. */
  worktreeId: string
  /** Empty for a branch. */
  path: string
  branch: string | null
  base: string | null
  behind: number
  ahead: number
  upstream: boolean | null
}

export interface BatchPlanItem extends BatchItemFacts {
  verdict: 'will-update' | 'up-to-date' | 'will-publish' | 'skip'
  reason: BatchSkipReason | null
  push: 'off' | 'will-push' | 'will-publish' | 'publish-blocked' | 'no-upstream'
  pushTarget?: PublishTarget
}

/** Whether an update of the other item moves this one's base: its branch, or the remote one that it is pushed to. */
export function standsOn(
  { base }: Pick<BatchPlanItem, 'base'>,
  { branch, pushTarget }: Pick<BatchPlanItem, 'branch' | 'pushTarget'>,
): boolean {
  return base !== null && [branch, pushTarget && `${pushTarget.remote}/${pushTarget.branch}`].includes(base)
}

export interface BatchUpdateItem extends BatchItemFacts {
  status: 'pending' | 'running' | 'updated' | 'skipped' | 'conflict' | 'failed'
  reason: BatchSkipReason | 'up-to-date' | null
  message: string | null
  beforeSha: string | null
  afterSha: string | null
  push: 'not-requested' | 'pushed' | 'published' | 'push-rejected' | 'remote-changed' | 'no-upstream'
  rollback: { repoPath: string; branch: string } | null
  rolledBack: boolean
}

export interface BatchUpdateRun {
  id: string
  repoId: string
  operation: BatchOperation
  push: boolean
  publish?: true
  state: 'running' | 'completed'
  startedAt: string
  finishedAt: string | null
  items: BatchUpdateItem[]
  dismissed: boolean
}

const branchItemStart = 'branch:'

export const branchItemId = (branch: string): string => branchItemStart + branch

/** Undefined for a worktree's id. */
export const branchOfItemId = (id: string): string | undefined =>
  id.startsWith(branchItemStart) ? id.slice(branchItemStart.length) : undefined
