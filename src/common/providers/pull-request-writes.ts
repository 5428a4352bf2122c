/** The ways to merge, in the order in which a person is offered them. */
export const mergeMethods = ['merge', 'squash', 'rebase'] as const
export type MergeMethod = (typeof mergeMethods)[number]

export interface WriteRepository {
  owner: string
  repo: string
}

/** A pull request as the person saw it. A write to any other node is refused. */
export interface PullRequestWriteIdentity extends WriteRepository {
  number: number
  expectedNodeId: string
}

/** What the person saw of the two branches when they decided to merge. */
interface MergeExpectations {
  expectedHeadSha: string
  expectedBaseRef: string
}

export type PullRequestWriteInput =
  | (WriteRepository & {
      action: 'create'
      title: string
      body?: string
      /** Branch names, without `refs/heads/`. */
      headRef: string
      baseRef: string
      expectedRepositoryId?: string
    })
  | (PullRequestWriteIdentity & { action: 'edit'; title?: string; body?: string })
  | (PullRequestWriteIdentity & { action: 'set-state'; state: 'open' | 'closed' })
  | (PullRequestWriteIdentity & MergeExpectations & { action: 'merge'; mergeMethod: MergeMethod })
  | (PullRequestWriteIdentity & MergeExpectations & { action: 'enqueue' })

export interface PullRequestWriteRecord extends WriteRepository {
  number: number
  nodeId: string
  url: string
  title: string
  body: string
  state: 'open' | 'closed' | 'merged'
  closedAt?: string
  updatedAt?: string
  headSha: string
  baseRef: string
}

export type PullRequestWriteFailure =
  | 'invalid-input'
  | 'not-found'
  | 'forbidden'
  | 'no-connection'
  | 'rate-limit'
  | 'head-changed'
  | 'base-changed'
  /** Not possible in the present state of the pull request or its repository. */
  | 'blocked'
  | 'unsupported'
  /** The mutation may have been applied. Read the pull request again before trusting a copy of it. */
  | 'outcome-unknown'
  /** A read before any mutation failed. */
  | 'unknown'

export interface PullRequestWriteRefusal {
  ok: false
  reason: PullRequestWriteFailure
}

export type PullRequestWriteStatus = 'created' | 'updated' | 'closed' | 'reopened' | 'merged' | 'queued'

export type PullRequestWriteResult =
  | { ok: true; status: PullRequestWriteStatus; pullRequest: PullRequestWriteRecord }
  | PullRequestWriteRefusal

export type PullRequestMergeCapability =
  | { kind: 'direct'; methods: MergeMethod[]; defaultMethod?: MergeMethod }
  | { kind: 'queue' }
  | { kind: 'unavailable'; reason: PullRequestWriteFailure }

export type PullRequestWriteTargetResult =
  | {
      ok: true
      pullRequest: PullRequestWriteRecord
      capabilities: { edit: boolean; close: boolean; reopen: boolean; merge: PullRequestMergeCapability }
      /** Checks or reviews are missing that the base branch requires. Whoever may bypass its rules can merge all the same. */
      lacksRequirements: boolean
    }
  | PullRequestWriteRefusal

/**
 * `canCreate` is absent when the host did not report the viewer's permission. `renamedTo`: what the repository is called by
 * now, and must be called in a write.
 */
export type PullRequestCreateCapabilityResult =
  | { ok: true; repositoryId: string; canCreate?: boolean; renamedTo?: WriteRepository }
  | PullRequestWriteRefusal
