/**
 * The few fields whose change means that an item must be read again. They are taken from a full item, or from a host's
 * cheap read. Two etags that were made with the same include list are equal exactly when all these fields are.
 */
import { hash } from 'node:crypto'
import { isAzureIntegration } from '#common/providers/integration-ids.ts'
import { needsViewer } from '#common/providers/models/issue-mappers.ts'
import type { Issue, IssueState } from '#common/providers/models/issue.ts'
import type { CheckRunRecord, PullRequest, PullRequestReviewer } from '#common/providers/models/pull-request.ts'

/** Fields that are expensive to read, and are included only on request. */
const pullRequestIncludes = {
  mergeable: 'mergeableState',
  reviewDecision: 'reviewDecision',
  checks: 'statusCheckRollupState',
} as const

export interface CheckRunsDigest {
  hash: string
  count: number
  truncated: boolean
}

export interface PullRequestEtagFields extends Pick<
  PullRequest,
  'state' | 'isDraft' | 'updatedDate' | 'mergeableState' | 'reviewDecision' | 'statusCheckRollupState'
> {
  headSha?: string
  /** The revision, for Azure DevOps only: its update time does not change when a pull request is edited or reviewed. */
  revision?: string
  viewerUnresolved?: true
  mergeQueue?: { state: string; enqueuedAt: Date }
  mergeQueueRemovedAt?: Date
  /** Set when the merge queue was read, too. */
  mergeQueueRead?: true
  checkRuns?: CheckRunsDigest
}

export interface IssueEtagFields {
  /** Undefined when a cheap read can't tell. Its etag then never equals that of a full read. */
  state: IssueState | undefined
  updatedDate: Date
  thumbsUpCount?: number
  descriptionRule?: 1
  viewerRule?: 1
  /** For Linear only: the issues with which this one is synchronised. Null when they aren't known. */
  syncedWithKeys?: string[] | null
}

const digest = (value: unknown) => hash('sha256', JSON.stringify(value), 'base64url').slice(0, 22)

export function checkRunsDigest(
  runs: readonly Pick<CheckRunRecord, 'id' | 'status' | 'conclusion'>[],
  truncated = false,
): CheckRunsDigest {
  const outcomes = runs.map(({ id, status, conclusion }) => JSON.stringify([id, status, conclusion]))
  return { hash: digest(outcomes.sort()), count: runs.length, truncated }
}

type Revised = Pick<PullRequest, 'title' | 'body' | 'reviewRequests' | 'latestReviews'> & { baseBranch?: string }

export function pullRequestRevision({ title, body, baseBranch, reviewRequests, latestReviews }: Revised): string {
  const reviews = (list: readonly PullRequestReviewer[] = []) =>
    list.map(({ reviewer, state }) => `${reviewer.id}:${state}`).sort()
  return digest([title, body ?? '', baseBranch ?? '', reviews(reviewRequests), reviews(latestReviews)])
}

export const syncedWithKeys = (syncedWith: Issue['syncedWith']): string[] | null =>
  syncedWith?.map(({ service, id }) => `${service}:${id}`).sort() ?? null

export function pullRequestEtagFieldsOf(pullRequest: PullRequest): PullRequestEtagFields {
  const { provider, refs, mergeQueue, mergeQueueRemoval, checkRuns } = pullRequest
  return {
    state: pullRequest.state,
    isDraft: pullRequest.isDraft,
    updatedDate: pullRequest.updatedDate,
    headSha: refs?.head.sha,
    mergeableState: pullRequest.mergeableState,
    reviewDecision: pullRequest.reviewDecision,
    statusCheckRollupState: pullRequest.statusCheckRollupState,
    ...(isAzureIntegration(provider.id) && {
      revision: pullRequestRevision({ ...pullRequest, baseBranch: refs?.base.branch }),
    }),
    ...(pullRequest.viewerUnresolved && { viewerUnresolved: true }),
    ...(mergeQueue && { mergeQueue: { state: mergeQueue.state, enqueuedAt: mergeQueue.enqueuedAt } }),
    ...(mergeQueueRemoval && { mergeQueueRemovedAt: mergeQueueRemoval.removedAt }),
    ...(pullRequest.mergeQueueRequired !== undefined && { mergeQueueRead: true }),
    ...(checkRuns && { checkRuns: checkRunsDigest(checkRuns, pullRequest.checkRunsTruncated) }),
  }
}

/**
 * Whether an issue's reactions count. Other providers give a number that isn't one of reactions, or a zero that was
 * never read.
 */
const readsReactions = ({ provider, projection }: Issue) =>
  /github|gitlab/.test(provider.id) && projection !== 'search-summary'

export function issueEtagFieldsOf(issue: Issue): IssueEtagFields {
  const { provider, state, updatedDate, thumbsUpCount } = issue
  const isAzure = isAzureIntegration(provider.id)
  const lacksViewer = issue.viewerUnresolved || (!issue.viewer && needsViewer(issue))
  return {
    state,
    updatedDate,
    ...(thumbsUpCount !== undefined && readsReactions(issue) && { thumbsUpCount }),
    ...(isAzure && { descriptionRule: 1 }),
    ...(isAzure && !lacksViewer && { viewerRule: 1 }),
    ...(provider.id === 'linear' && { syncedWithKeys: syncedWithKeys(issue.syncedWith) }),
  }
}

export function pullRequestEtag(fields: PullRequestEtagFields, includes: readonly string[] = []): string {
  const { revision, mergeQueue, mergeQueueRemovedAt, checkRuns } = fields
  const included = Object.entries(pullRequestIncludes).filter(([name]) => includes.includes(name))
  const optional = [
    revision,
    fields.viewerUnresolved && 'viewer-unresolved',
    mergeQueue && ['merge-queue', mergeQueue.state, mergeQueue.enqueuedAt.getTime()],
    mergeQueueRemovedAt && ['merge-queue-removed', mergeQueueRemovedAt.getTime()],
    fields.mergeQueueRead && ['merge-queue-read'],
    checkRuns && ['check-runs', checkRuns.hash, checkRuns.count, ...(checkRuns.truncated ? ['truncated'] : [])],
  ]
  const values = [
    fields.state,
    fields.isDraft,
    fields.updatedDate.getTime(),
    fields.headSha,
    ...optional.filter(Boolean),
    ...included.map(([, field]) => fields[field]),
  ]
  return `${['pr1', ...included.map(([name]) => name)].join('+')}:${JSON.stringify(values)}`
}

export function issueEtag(fields: IssueEtagFields, includes: readonly string[] = []): string {
  const { state, updatedDate, descriptionRule, viewerRule, syncedWithKeys: keys, thumbsUpCount } = fields
  const synced = keys === null ? 'synced-with:unknown' : keys && ['synced-with', ...keys]
  const values = [state, updatedDate.getTime(), ...[descriptionRule, viewerRule, synced].filter(Boolean)]
  return includes.includes('reactions')
    ? `is1+reactions:${JSON.stringify([...values, thumbsUpCount])}`
    : `is1:${JSON.stringify(values)}`
}
