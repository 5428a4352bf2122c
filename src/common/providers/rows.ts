/** The records in which the back end hands issues and pull requests to pages, tasks, tools and stored snapshots. */
import type { ProviderState } from './models/issue.ts'
import type { ItemLabel, Milestone } from './models/item-parts.ts'
import type { ProviderId } from './provider-ids.ts'
import type { ProviderIssueSync } from './provider-records.ts'
import type { IssueRelationship } from './search-criteria.ts'

export interface Captured {
  /** When the read took place, in milliseconds since the epoch; 0 when that is unknown. */
  capturedAt: number
  captureId?: string
}

export interface ItemPerson {
  username: string
  avatarUrl?: string
}

export interface ItemAssignee extends ItemPerson {
  id: string
}

export interface NamedRef {
  id: string
  name: string
}

export interface ProviderIssue extends Captured {
  /** The provider's node id, else the identifier. */
  id: string
  githubIssueNodeId?: string
  /** The number or key that people see. */
  identifier: string
  url: string
  title: string
  /** Markdown. */
  description: string
  descriptionField?: string
  state?: string
  providerState?: ProviderState
  issueType: string
  author?: ItemPerson
  assignees: ItemAssignee[]
  /** Counts nameless assignees too. Absent when the read did not fetch them. */
  hasAssignees?: boolean
  /** Absent when the viewer is unknown, as is `authoredByMe`. */
  assignedToMe?: boolean
  authoredByMe?: boolean
  labels?: ItemLabel[]
  project?: NamedRef
  iterations?: NamedRef[]
  /** Null when it has none, absent when the read did not ask. */
  milestone?: Milestone | null
  repoName?: string
  repoOwner?: string
  repoHost?: string
  updatedAt?: string
  createdAt?: string
  relationship?: IssueRelationship
  syncedWith?: ProviderIssueSync[]
  /** The identifier that was asked for, when the host answered with the issue that it was moved to. Never stored. */
  redirectedFrom?: string
}

export type ReviewerState = 'approved' | 'changes_requested' | 'commented' | 'dismissed' | 'pending' | 'requested'

export interface PullRequestReview extends ItemPerson {
  state: ReviewerState
  /** The commit that a submitted review was made on. */
  commitOid?: string
  /** The id of a submitted review, where the host tells it, with its time in ISO 8601. */
  reviewId?: string
  submittedAt?: string
}

export type MergeQueueRemovalReason = 'checks-failed' | 'conflict' | 'timed-out' | 'manual' | 'merged' | 'other'

export type MergeQueueStatus =
  | { status: 'queued'; position?: number; enqueuedAt?: string }
  | { status: 'removed'; reason: MergeQueueRemovalReason; removedAt?: string }
  | { status: 'none' }

export type Mergeability = 'mergeable' | 'conflicts' | 'failing-checks' | 'blocked-by-policy' | 'behind' | 'unknown'

export interface FailedCheck {
  /** The id by which the check's log is asked for. */
  id: string
  name: string
  url?: string
  required?: boolean
  hasLog?: boolean
}

export interface PullRequestHeadRepository {
  owner: string
  name?: string
  cloneHttps?: string
  cloneSsh?: string
  isFork: boolean
}

export interface ProviderPullRequest extends Captured {
  id: string
  number: number
  url: string
  title: string
  description: string
  /** `open`, `closed` or `merged`. */
  state: string
  repoName: string
  timestampCreatedAt: string
  merged: boolean
  draft: boolean
  repositoryId?: string
  /** The repository's owner. On Azure DevOps the organization, a slash and the project. */
  repoOwner?: string
  repoHost?: string
  headBranch?: string
  baseBranch?: string
  baseRepoCloneHttps?: string
  baseRepoCloneSsh?: string
  author?: ItemPerson
  authoredByMe?: boolean
  assignees?: ItemAssignee[]
  headRepo?: PullRequestHeadRepository
  headRepoUnknown?: true
  milestone?: Milestone | null
  /** The reviewers without the viewer. */
  reviewers?: PullRequestReview[]
  reviewDecision?: 'approved' | 'changes_requested' | 'review_required'
  reviewRequestedFromMe?: boolean
  /** The commits on which changes were requested, and those that a review only commented on. */
  changesRequestedCommitOids?: string[]
  commentOnlyReviewCommitOids?: string[]
  mergeQueue?: MergeQueueStatus
  headSha?: string
  closedAt?: string
  updatedAt?: string
  checks?: 'success' | 'failure' | 'pending' | 'none'
  failedChecks?: FailedCheck[]
  mergeability?: Mergeability
}

export interface ProviderRow {
  providerId: ProviderId
  /** The row was not read this time: it stands here as an earlier read found it. */
  carried?: true
}

export interface ProviderIssueRow extends ProviderRow {
  issue: ProviderIssue
}

export interface ProviderPullRequestRow extends ProviderRow {
  pullRequest: ProviderPullRequest
}
