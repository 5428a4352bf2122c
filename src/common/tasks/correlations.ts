/** What the hosts say now of the pull requests and issues that belong to a worktree or a task. */
import type { ReadCoverage } from '../providers/coverage/read-coverage.ts'
import type { ProviderIssueRow, ProviderPullRequestRow } from '../providers/rows.ts'

/** The worktree that has a pull request's head, and its local branch. */
export interface PullRequestCheckout {
  worktreeId: string
  branch: string
}

export interface LinkCheckout {
  url: string
  checkout: PullRequestCheckout
}

export interface CorrelatedPullRequest {
  source: 'attached-link' | 'branch-match'
  entry: ProviderPullRequestRow
  /** The task's links that lead to it. */
  linkUrls: string[]
  /** The pull request's head is the worktree's branch. */
  branchMatched?: true
  checkout?: PullRequestCheckout
}

export interface CorrelatedIssue {
  source: 'persisted-link' | 'branch-name'
  entry: ProviderIssueRow
  linkUrls: string[]
  /** The worktree's branch names it. */
  branchNamed?: true
}

/** A link for which no host answered. */
export interface UnresolvedLink {
  providerId: string
  url: string
  identifier: string | null
}

/** A completeness is there only when a read failed. */
export interface TaskPullRequestCorrelation {
  pullRequests: CorrelatedPullRequest[]
  unresolvedLinks: UnresolvedLink[]
  pullRequestCompleteness?: ReadCoverage
}

export interface TaskIssueCorrelation {
  issues: CorrelatedIssue[]
  unresolvedLinks: UnresolvedLink[]
  issueCompleteness?: ReadCoverage
}

export interface TaskLinkCorrelationRequest {
  taskId: string
  kind: 'issue' | 'pr'
}

/** Null when the task has no link of the kind. */
export type TaskLinkCorrelation =
  | { taskId: string; kind: 'issue'; issues: TaskIssueCorrelation | null }
  | { taskId: string; kind: 'pr'; pullRequests: TaskPullRequestCorrelation | null }

export interface WorktreeCorrelationRequest {
  repoId: string
  worktreeId: string
  /** The task, of those that share the worktree. Without it, the latest updated one is meant. */
  taskId?: string | null
}

export interface WorktreeCorrelations {
  taskId: string | null
  branch: string | null
  upstream: { remote: string; branch: string } | null
  upstreamGone: boolean
  pullRequests: CorrelatedPullRequest[]
  issues: CorrelatedIssue[]
  unresolvedPullRequestUrls: string[]
  pullRequestCompleteness?: ReadCoverage
  issueCompleteness?: ReadCoverage
}

export type WorktreeCorrelationAnswer = Required<WorktreeCorrelationRequest> &
  ({ correlations: WorktreeCorrelations | null } | { error: string })
