/** What the stand-in for GitHub keeps. Every record is plain and may be changed by a test; people go by their login. */

export interface GitHubUser {
  id: string
  databaseId: number
  login: string
  name: string | null
  email: string
  kind: 'User' | 'Bot' | 'Organization'
  /** Logins, for an organization. */
  members: string[]
  signingKeys: string[]
}

export interface GitHubCommit {
  oid: string
  message: string
  parents: string[]
  date: string
  author: { name: string; email: string }
  /** The files that the commit changed, with their new content. */
  files: Record<string, string>
}

export interface GitHubRepository {
  id: string
  databaseId: number
  owner: string
  name: string
  defaultBranch: string | null
  visibility: 'PUBLIC' | 'PRIVATE' | 'INTERNAL'
  /** `owner/name` of the repository that this one is a fork of. */
  parent: string | null
  isArchived: boolean
  /** The right of every viewer, unless `permissions` names them. */
  permission: GitHubPermission | null
  /** `hidden`: as if it didn't exist. `forbidden`: refused, as behind single sign-on. */
  permissions: Record<string, GitHubPermission | 'hidden' | 'forbidden'>
  mergeMethods: GitHubMergeMethod[]
  hasMergeQueue: boolean
  requiresLinearHistory: boolean
  /** The rules of every branch. */
  rules: { type: string; allowedMergeMethods?: GitHubMergeMethod[] }[]
  branches: Record<string, string>
  tags: Record<string, string>
  /** Oldest first. */
  commits: GitHubCommit[]
  labels: string[]
  milestones: string[]
  issues: GitHubIssue[]
  pullRequests: GitHubPullRequest[]
  stacks: GitHubStack[]
  lastNumber: number
}

export type GitHubPermission = 'ADMIN' | 'MAINTAIN' | 'WRITE' | 'TRIAGE' | 'READ'
export type GitHubMergeMethod = 'MERGE' | 'SQUASH' | 'REBASE'

interface GitHubItem {
  id: string
  databaseId: number
  repository: GitHubRepository
  number: number
  title: string
  body: string
  /** Null for an account that is gone. */
  author: string | null
  assignees: string[]
  labels: string[]
  milestone: string | null
  thumbsUp: number
  createdAt: string
  updatedAt: string
  closedAt: string | null
  comments: GitHubComment[]
}

export interface GitHubIssue extends GitHubItem {
  kind: 'Issue'
  state: 'OPEN' | 'CLOSED'
  stateReason: 'COMPLETED' | 'NOT_PLANNED' | 'REOPENED' | null
  hasLinkedPullRequest: boolean
}

export interface GitHubPullRequest extends GitHubItem {
  kind: 'PullRequest'
  state: 'OPEN' | 'CLOSED' | 'MERGED'
  mergedAt: string | null
  mergedWith: GitHubMergeMethod | null
  isDraft: boolean
  headRef: string
  headSha: string
  /** `owner/name`; null for a fork that was deleted. */
  headRepository: string | null
  baseRef: string
  baseSha: string
  /** Commits beside the head that belong to the pull request. */
  commits: string[]
  mergeable: 'MERGEABLE' | 'CONFLICTING' | 'UNKNOWN'
  reviewRequests: string[]
  /** The members of a team whose review is asked for. */
  teamReviewRequests: string[]
  reviews: GitHubReview[]
  checks: GitHubCheck[]
  queueEntry: { state: string; enqueuedAt: string } | null
  queueRemovals: { createdAt: string; reason: string }[]
}

export interface GitHubComment {
  id: string
  databaseId: number
  author: string | null
  body: string
  createdAt: string
  updatedAt: string
  isMinimized: boolean
}

export interface GitHubReviewComment extends GitHubComment {
  path: string
  line: number | null
  replyTo: string | null
}

export interface GitHubReview extends GitHubComment {
  state: 'APPROVED' | 'CHANGES_REQUESTED' | 'COMMENTED' | 'DISMISSED' | 'PENDING'
  /** Later than `createdAt` when the review was pending for a while. */
  submittedAt: string | null
  commitSha: string
  comments: GitHubReviewComment[]
}

export interface GitHubCheck {
  id: string
  databaseId: number
  /** `job`: a job of GitHub Actions. `run`: a check run of another app. `status`: a commit status. */
  kind: 'job' | 'run' | 'status'
  name: string
  /** Null while it runs. */
  conclusion: 'SUCCESS' | 'FAILURE' | 'CANCELLED' | 'TIMED_OUT' | 'SKIPPED' | 'NEUTRAL' | null
  required: boolean
  workflowName: string
  /** The job's log file, or the run's output. */
  log: string | Buffer | null
}

export interface GitHubStack {
  id: number
  number: number
  baseRef: string
  pullRequests: number[]
}
