/** What the API classes of all git hosts and trackers answer, before an integration makes models of it. */
import type { ProviderReadMetadata } from './reads/read-metadata.ts'

/**
 * A page has the key `endCursor` or the key `nextPage`, never both. Readers choose by the presence of the key, so a
 * read by cursor writes `endCursor: null` at its end.
 */
export interface ProviderPageInfo {
  hasNextPage: boolean
  endCursor?: string | null
  /** The next offset, for reads by offset. */
  nextPage?: number | null
  currentPage?: number
  totalPages?: number
  totalCount?: number
}

export interface ProviderPage<Data> {
  data: Data
  pageInfo?: ProviderPageInfo
  metadata?: ProviderReadMetadata
}

export interface ProviderAccountRecord {
  id: string
  graphQLId?: string
  name: string | null
  username: string | null
  email: string | null
  avatarUrl: string | null
  url: string | null
}

export interface ProviderLabelRecord {
  id: string | null
  graphQLId?: string
  name: string
  color: string | null
  description: string | null
  url?: string
}

export interface ProviderMilestoneRecord {
  id: string
  graphQLId?: string
  number?: number | null
  title: string
  description?: string | null
  isOpen?: boolean
  url?: string | null
  startDate?: Date | null
  dueDate?: Date | null
}

export type IssueStateCategory = 'TO_DO' | 'IN_PROGRESS' | 'DONE'

export interface ProviderIssueState {
  id?: string
  name: string
  color: string | null
  /** A tracker's states have free names; `DONE` is what makes an issue closed. */
  category?: IssueStateCategory
}

export interface ProviderIssueProject {
  id: string | null
  key: string | null
  name: string
  namespace: string | null
  resourceId: string | null
}

/** A sprint or iteration. */
export interface ProviderIteration {
  id: string
  name: string
  path?: string
  isActive?: boolean
  startDate?: Date | null
  endDate?: Date | null
}

/** The GitHub issue that a Linear issue is kept in step with. */
export interface ProviderIssueSync {
  service: 'github'
  id: string
  owner: string | null
  repo: string | null
  number: number | null
}

export interface ProviderIssueRecord {
  id: string
  graphQLId?: string
  /** The number or key that people see. */
  number: string
  title: string
  url: string | null
  description: string | null
  descriptionField?: string
  createdDate: Date
  updatedDate: Date | null
  closedDate: Date | null
  author: ProviderAccountRecord | null
  assignees: ProviderAccountRecord[]
  labels: ProviderLabelRecord[]
  state: ProviderIssueState | null
  project?: ProviderIssueProject
  type: string | null
  iteration?: ProviderIteration
  sprints?: ProviderIteration[]
  repository: { id: string; graphQLId?: string; name: string; owner: { login: string | null } } | null
  commentCount: number | null
  upvoteCount: number | null
  milestone?: ProviderMilestoneRecord | null
  syncedWith?: ProviderIssueSync[]
}

export type ProviderPullRequestState = 'OPEN' | 'CLOSED' | 'MERGED'
export type ProviderReviewState = 'APPROVED' | 'CHANGES_REQUESTED' | 'COMMENTED' | 'REVIEW_REQUESTED'

export type ProviderMergeableState =
  | 'MERGEABLE'
  | 'CONFLICTS'
  | 'BEHIND'
  | 'BLOCKED'
  | 'FAILING_CHECKS'
  | 'UNSTABLE'
  | 'UNKNOWN'
  | 'UNKNOWN_AND_BLOCKED'

export type ProviderBuildState =
  | 'ACTION_REQUIRED'
  | 'CANCELLED'
  | 'ERROR'
  | 'FAILED'
  | 'OPTIONAL_ACTION_REQUIRED'
  | 'PENDING'
  | 'RUNNING'
  | 'SKIPPED'
  | 'SUCCESS'
  | 'WARNING'

export interface ProviderBuildStatus {
  name: string | null
  description: string | null
  state: ProviderBuildState | null
  stage: string | null
  url: string | null
  startedAt: Date | null
  completedAt: Date | null
}

export interface RepositoryPermissions {
  canPush: boolean
  canCreateWebhook: boolean
  isAdmin: boolean
}

export interface ProviderPullRequestRepository {
  id: string
  graphQLId?: string
  name: string
  project?: string
  owner: { login: string }
  remoteInfo: { cloneUrlHTTPS: string | null; cloneUrlSSH: string | null } | null
}

export interface ProviderReviewRecord {
  reviewer: ProviderAccountRecord
  state: ProviderReviewState
  /** The id of a review, where the host tells it, with its time in ISO 8601. */
  reviewId?: string
  submittedAt?: string
  isRequired?: boolean
  /** The reviewer is a team or group that the current user belongs to. */
  isMyGroup?: boolean
}

export interface ProviderPullRequestRecord {
  id: string
  graphQLId?: string
  number: number
  title: string
  description: string | null
  state: ProviderPullRequestState
  isDraft: boolean
  commentCount: number | null
  upvoteCount: number | null
  author: ProviderAccountRecord | null
  createdDate: Date
  updatedDate: Date
  closedDate: Date | null
  mergedDate: Date | null
  repository: ProviderPullRequestRepository
  /** Null when the fork is gone. */
  headRepository: ProviderPullRequestRepository | null
  isCrossRepository: boolean
  baseRef: { name: string; oid: string | null } | null
  headRef: { name: string; oid: string | null } | null
  headCommit: { buildStatuses: ProviderBuildStatus[] | null } | null
  url: string | null
  assignees: ProviderAccountRecord[] | null
  reviews: ProviderReviewRecord[] | null
  reviewDecision: ProviderReviewState | null
  additions: number | null
  deletions: number | null
  fileCount: number | null
  commitCount: number | null
  mergeableState: ProviderMergeableState
  permissions: RepositoryPermissions | null
  labels?: ProviderLabelRecord[]
  milestone?: ProviderMilestoneRecord | null
  /** Bitbucket Data Center refuses a write that names an older one. */
  version?: number
}

export interface ProviderRepositoryRecord {
  id: string
  graphQLId?: string
  name: string
  /** The owner, organization, workspace or group path. */
  namespace: string
  project?: string
  webUrl: string | null
  httpsUrl: string | null
  sshUrl: string | null
  defaultBranch?: { name: string } | null
  isFork?: boolean
  parent?: { namespace: string; name: string; project?: string } | null
  isArchived?: boolean
  updatedDate?: Date | null
  permissions: RepositoryPermissions | null
}

export interface ProviderRefRecord {
  name: string
  commit: { oid: string; authoredDate: Date | null; committedDate: Date | null }
}
