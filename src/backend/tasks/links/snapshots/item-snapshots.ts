import { withoutUndefined } from '#common/json/without-undefined.ts'
import type * as Row from '#common/providers/rows.ts'
import type { Mergeability, MergeQueueState, QueueRemovalReason } from '#common/tasks/link-facts.ts'
import type { LinkSnapshot } from '#backend/storage/tables/links.ts'
import { toReviewEntries } from '#backend/tasks/news/item-news.ts'

export type PullRequestSnapshot = LinkSnapshot & { baseBranch?: string }

const removalReasons: Record<Row.MergeQueueRemovalReason, QueueRemovalReason> = {
  'checks-failed': 'ci-failure',
  conflict: 'merge-conflict',
  'timed-out': 'ci-timeout',
  manual: 'manual',
  merged: 'merge',
  other: 'unknown',
}

const toMergeQueue = (queue: Row.MergeQueueStatus): MergeQueueState =>
  queue.status === 'removed' ? { ...queue, reason: removalReasons[queue.reason] } : queue

const toMergeability = (word: Row.Mergeability): Mergeability =>
  word === 'failing-checks' || word === 'behind' ? 'blocked-by-policy' : word

const unlessEmpty = (list: string[]) => (list.length > 0 ? list : undefined)

export function toPullRequestSnapshot(pullRequest: Row.ProviderPullRequest): PullRequestSnapshot {
  const { headRepo, reviewers = [], mergeQueue, mergeability } = pullRequest
  return withoutUndefined({
    capturedAt: pullRequest.capturedAt || undefined,
    captureId: pullRequest.captureId,
    identifier: String(pullRequest.number),
    title: pullRequest.title,
    state: pullRequest.state,
    draft: pullRequest.draft,
    merged: pullRequest.merged,
    headBranch: pullRequest.headBranch ?? null,
    authoredByMe: pullRequest.authoredByMe ?? false,
    closedAt: pullRequest.closedAt,
    createdAt: pullRequest.timestampCreatedAt || undefined,
    headSha: pullRequest.headSha,
    headIsFork: headRepo?.isFork || (pullRequest.headRepoUnknown ? undefined : false),
    headRepo: headRepo?.isFork ? { ...headRepo } : undefined,
    baseBranch: pullRequest.baseBranch,
    checks: pullRequest.checks,
    changesRequestedBy: unlessEmpty(
      reviewers.filter(({ state }) => state === 'changes_requested').map(({ username }) => username),
    ),
    reviewsBy: unlessEmpty(toReviewEntries(reviewers)),
    mergeQueue: mergeQueue && toMergeQueue(mergeQueue),
    mergeability: mergeability && toMergeability(mergeability),
    failedChecks: pullRequest.failedChecks?.map((check) => ({
      ...check,
      conclusion: 'failure' as const,
      hasLog: check.hasLog ?? false,
    })),
    providerUpdatedAt: pullRequest.updatedAt,
  })
}

/** Makes a snapshot of a complete read. Every read of a single issue is complete. */
export function toIssueSnapshot(issue: Row.ProviderIssue): LinkSnapshot {
  const { url, identifier, redirectedFrom } = issue
  return withoutUndefined({
    capturedAt: issue.capturedAt || undefined,
    captureId: issue.captureId,
    identifier: redirectedFrom ? null : identifier,
    title: issue.title,
    state: issue.state,
    providerState: issue.providerState ? { ...issue.providerState } : null,
    projectName: issue.project?.name ?? null,
    createdAt: issue.createdAt,
    providerUpdatedAt: issue.updatedAt,
    syncedWith: issue.syncedWith,
    githubIssueNodeId: issue.githubIssueNodeId,
    movedTo: redirectedFrom ? { url, identifier } : null,
  })
}
