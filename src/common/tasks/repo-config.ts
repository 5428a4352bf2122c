import type { HeadRepository } from '#common/git/worktrees.ts'

/** The pull request that a place is started from, as the page saw it. */
export interface PlacePullRequest {
  capturedAt?: number
  captureId?: string
  identifier?: string
  title?: string
  state?: string
  draft?: boolean
  merged?: boolean
  headBranch?: string | null
  authoredByMe?: boolean
}

interface NewBranchFields {
  /** The branch to start from. Without one, the repository's default branch. */
  baseBranch?: string
  /** The base is taken as it is here, and not fetched. */
  baseRefOverride?: 'local'
  /** The base is the branch that the repository's own folder is on. */
  forkedFrom?: 'current'
  /** The new branch's name. Without one, it is made from the task's name. */
  branchName?: string
}

/** Where a task is to work in one repository, and how that place is obtained. */
export type RepoConfig = {
  /** The id of the repository; for `direct` that of a folder resource. */
  repoId: string
  repoPath: string
  prUrl?: string
  prProviderId?: string
  prSnapshot?: PlacePullRequest
} & (
  | { strategy: 'direct' }
  | { strategy: 'main' }
  | { strategy: 'branch'; branch: string }
  | { strategy: 'branch-in-place'; branch: string }
  | ({ strategy: 'new-branch'; upstreamRemote?: string } & NewBranchFields)
  | ({ strategy: 'new-branch-in-place' } & NewBranchFields)
  | { strategy: 'pr-branch'; branch: string; headRepo?: HeadRepository | null; baseBranch?: string }
  | { strategy: 'existing-worktree'; worktreeId: string }
  | {
      strategy: 'replace-worktree'
      worktreeId: string
      branch: string
      snapshotId: string
      headRepo?: HeadRepository | null
      baseBranch?: string
    }
)

export type PlaceStrategy = RepoConfig['strategy']
export type RepoConfigOf<Strategy extends PlaceStrategy> = Extract<RepoConfig, { strategy: Strategy }>

/** A place that is ready to be worked in. */
export interface PreparedPlace {
  worktreePath: string
  /** The worktree's id; for a folder `direct:` and the folder's. */
  worktreeId: string
  branch: string | null
  head: string | null
  isMainWorktree: boolean
  base: string | null
  /** The worktree is new or was reset, and needs the repository's setup commands. */
  newWorktreeSetup?: { repoId: string; sourcePath: string; worktreePath: string }
}

/** `fallback-local`: the branch could not be brought up to date, and is used as it is. */
export interface BaseFetchOutcome {
  repoId: string
  kind: 'skipped' | 'fast-forwarded' | 'already-up-to-date' | 'no-upstream' | 'fallback-local'
}
