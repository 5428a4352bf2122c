export interface BranchPullRequest {
  number: number
  url: string
  state: 'open' | 'draft' | 'merged' | 'closed'
}

export interface BranchInventoryEntry {
  /** A remote branch is named with its remote. */
  name: string
  kind: 'local' | 'remote'
  remote: string | null
  /** The tip, which a delete hands back as `expected`. */
  sha: string | null
  upstream: string | null
  upstreamGone: boolean
  committedAt: string | null
  worktreeId: string | null
  worktreePath: string | null
  isBase: boolean
  /** An ancestor of the base, and not at the base's own commit. */
  merged: boolean
  /** Against the base. */
  ahead: number | null
  behind: number | null
  /** Against the upstream. */
  toPush: number | null
  toPull: number | null
  pullRequest: BranchPullRequest | null
}

export interface BranchInventory {
  repoId: string
  base: string | null
  branches: BranchInventoryEntry[]
}

export interface BranchConflicts {
  branch: string
  base: string
  files: string[]
  count: number
}

/** `landed`: the base holds all of the branch's work, also as squashed or rebased copies; null when git can't tell. */
export interface LandedCheck {
  tip: string
  landed: boolean | null
}

export interface DeleteLocalBranchOptions {
  force?: boolean
  requireLanded?: boolean
  /** The tip that the person saw. */
  expected?: string
  /** Refuses also a forced deletion, unless something else is known to have the commits. */
  unlessLost?: boolean
}

export type BranchRefusalCode =
  | 'checked-out'
  | 'not-landed'
  /** Nobody can tell whether anything else has the commits. */
  | 'work-unknown'
  | 'moved'
  | 'base-branch'
  | 'base-unresolvable'
  | 'conflict-check-unavailable'

/** Why a branch looks finished. */
export type BranchEvidence =
  | { kind: 'branchMerged'; base: string }
  | { kind: 'upstreamGone' }
  | { kind: 'pullRequestMerged' | 'pullRequestClosed'; number: number }
