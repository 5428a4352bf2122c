import type {
  ItemAccount,
  ItemLabel,
  ItemProject,
  ItemRepository,
  Milestone,
  ProviderReference,
  ReadProjection,
} from './item-parts.ts'

export type PullRequestState = 'opened' | 'closed' | 'merged'

export type MergeableState = 'MERGEABLE' | 'CONFLICTS' | 'FAILING_CHECKS' | 'BLOCKED_BY_POLICY' | 'BEHIND' | 'UNKNOWN'

export type ReviewState = 'APPROVED' | 'CHANGES_REQUESTED' | 'COMMENTED' | 'DISMISSED' | 'PENDING' | 'REVIEW_REQUESTED'

export type ReviewDecision = 'APPROVED' | 'CHANGES_REQUESTED' | 'REVIEW_REQUIRED'

export type StatusCheckRollupState = 'success' | 'pending' | 'failed'

export interface PullRequestReviewer {
  reviewer: ItemAccount
  state: ReviewState
  /** The commit that a submitted review was made on. */
  commitOid?: string
  /** The id of a submitted review, where the host tells it, with its time in ISO 8601. */
  reviewId?: string
  submittedAt?: string
  isCodeOwner?: boolean
  isRequired?: boolean
  /** The reviewer is a team or group that the current user belongs to. */
  isMyGroup?: boolean
}

/** The repository members are absent when the repository is gone, as a deleted fork is. */
export interface PullRequestRef {
  exists: boolean
  sha: string
  branch: string
  owner?: string
  repo?: string
  url?: string
  cloneHttps?: string
  cloneSsh?: string
  isFork?: boolean
}

export interface PullRequestRefs {
  head: PullRequestRef
  base: PullRequestRef
  isCrossRepository: boolean
}

export type MergeQueueState = 'queued' | 'awaiting-checks' | 'mergeable' | 'unmergeable' | 'locked'

export interface MergeQueueEntry {
  state: MergeQueueState
  enqueuedAt: Date
  position?: number
}

export interface MergeQueueRemoval {
  removedAt: Date
  /** Why, in the host's words. */
  reason?: string
}

export type CheckRunStatus = 'queued' | 'in-progress' | 'completed'

export type CheckRunConclusion =
  | 'action-required'
  | 'timed-out'
  | 'cancelled'
  | 'failure'
  | 'success'
  | 'neutral'
  | 'skipped'
  | 'startup-failure'
  | 'stale'

/** One check of a pull request. */
export interface CheckRunRecord {
  /** Says what kind of check it is, so that its log can be found later. */
  id: string
  name: string
  status: CheckRunStatus
  conclusion?: CheckRunConclusion
  required?: boolean
  workflowName?: string
  url?: string
  startedAt?: Date
  completedAt?: Date
  hasLog?: boolean
}

/** A pull request's place in a stack. */
export interface PullRequestStack {
  id: string
  number: number
  size: number
  /** The place in the queue, from 1. */
  position: number
  baseRef: string
}

/** A pull request of any git host. It carries the read provenance of the record that it was built from. */
export interface PullRequest {
  type: 'pullrequest'
  provider: ProviderReference
  /** The number as text. */
  id: string
  nodeId?: string
  number?: number
  title: string
  url: string
  author?: ItemAccount
  repository: ItemRepository
  project?: ItemProject
  state: PullRequestState
  isDraft?: boolean
  body?: string
  createdDate: Date
  updatedDate: Date
  closedDate?: Date
  mergedDate?: Date
  refs?: PullRequestRefs
  assignees?: ItemAccount[]
  labels?: ItemLabel[]
  /** Null when it has none, absent when the read did not ask. */
  milestone?: Milestone | null
  additions?: number
  deletions?: number
  filesChanged?: number
  commitCount?: number
  commentsCount?: number
  thumbsUpCount?: number
  mergeableState?: MergeableState
  reviewDecision?: ReviewDecision
  /** Asked for and not given yet. */
  reviewRequests?: PullRequestReviewer[]
  /** The last review of each reviewer. */
  latestReviews?: PullRequestReviewer[]
  /** Everybody who is named as a reviewer, where the host lists them as one. */
  reviewers?: PullRequestReviewer[]
  statusCheckRollupState?: StatusCheckRollupState
  checkRuns?: CheckRunRecord[]
  checkRunsTruncated?: boolean
  mergeQueue?: MergeQueueEntry
  /** Present when the read covered the merge queue. */
  mergeQueueRequired?: boolean
  mergeQueueRemoval?: MergeQueueRemoval
  stack?: PullRequestStack
  /** Bitbucket Data Center refuses a write that names another version. */
  version?: number
  projection?: ReadProjection
  /** The current user as the read knew them. */
  viewer?: ItemAccount
  authoredByMe?: boolean
  viewerCanUpdate?: boolean
  /** The read could not tell who the current user is; no other viewer may stand in. */
  viewerUnresolved?: boolean
}
