/** Who wants a fetch. Only one that the person started may ask them for a password. */
export type FetchIntent = 'user' | 'unattended'

/** A launch waits this long for a branch that it has already, and then starts from what it has. */
export const refreshBudgetMs = 15_000
/** A launch waits this long for a branch that it doesn't have yet. Others in the repository may have to wait for that. */
export const firstFetchBudgetMs = 5 * 60_000

/** The remote branch is replaced only while it still points at `expectedUpstreamSha`. */
export interface PushLease {
  branch: string
  remote: string
  remoteBranch: string
  expectedUpstreamSha: string
}

export interface PushOptions {
  /** The checked-out one by default. */
  branch?: string
  /** Allows rewriting the remote branch, as far as it is known here. */
  force?: boolean
  /** `localSha` is pushed in place of the branch's tip. */
  lease?: PushLease & { localSha?: string }
  /**
   * A branch without a live upstream goes to its publish target, which becomes its upstream. A target that is named here
   * must not exist yet.
   */
  publish?: boolean | PublishTarget
}

export interface PublishTarget {
  remote: string
  branch: string
}

/** Where an unpublished branch would go. */
export interface ProposedTarget extends PublishTarget {
  /** The remote has a branch of that name, as after a push that set no upstream. */
  exists?: true
  /** How many commits that one lacks. */
  ahead?: number
}

export interface RepoFetchOutcome {
  repoId: string
  ok: boolean
  reason?: string
  /** The remotes that failed, where others may not have. */
  failedRemotes?: readonly string[]
}

export interface RepoRemote {
  name: string
  /** Where fetches go, without the credentials that a web address may hold. */
  url: string
  host?: string
  owner?: string
  repoName?: string
}
