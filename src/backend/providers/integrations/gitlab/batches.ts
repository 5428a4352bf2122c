/**
 * GitLab's batch reads. It can't read several complete items at once, so each is one request, with a few running at a
 * time.
 */
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { mostIidsPerRequest } from '#backend/providers/clients/gitlab/app/etag-reads.ts'
import { fullPathOf } from '#backend/providers/clients/gitlab/app/requests.ts'
import * as records from '#backend/providers/clients/gitlab/model/records.ts'
import type { MergeRequestEtagNode } from '#backend/providers/clients/gitlab/model/selections.ts'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { IssueEtagFields, PullRequestEtagFields } from '../frame/etag-fields.ts'
import { toIssueShape } from '#common/providers/models/issue-mappers.ts'
import { readPullRequestsBatched, resolvePullRequestNumbers } from '../git-host/batches.ts'
import type * as Hook from '../git-host/hook-types.ts'
import {
  fromProviderPullRequest,
  toMergeableState,
  toPullRequestState,
  toReviewDecision,
  toStatusCheckRollupState,
} from '../git-host/pull-request-mapper.ts'
import type { GitLabAccess } from './access.ts'

/**
 * How many merge requests one query reads with their checks. The jobs of more would exceed GitLab's limit on the cost
 * of a query.
 */
const iidsPerRequestWithChecks = 10

/**
 * A copy of the call with deferFailure set, so the shared call in the access stays as it is. The
 * first read of an item goes through the facade instead and takes its options from there.
 */
const deferred = ({ call }: GitLabAccess) => ({ ...call, deferFailure: true })

/**
 * Runs the read for each item, with no more than providerConcurrency at a time, and hands the
 * outcomes over as settled results.
 */
async function settleEach<Item, Value>(
  { call }: GitLabAccess,
  items: readonly Item[],
  read: (item: Item) => Promise<Value>,
) {
  const settled = await mapSettledWithConcurrency(items, providerConcurrency, read)
  // Among settled results a cancellation would look like the failure of single items. Throwing
  // here rejects the whole batch instead.
  throwIfCancelled(call.signal)
  return settled
}

/** Reads issues. A missing one is requested twice, because callers take it for deleted. */
export function readIssues(access: GitLabAccess, items: readonly Hook.ItemCoordinate[]) {
  const { api, token, options, client, provider } = access
  return settleEach(access, items, async ({ owner, repo, number }) => {
    const record = await api.getIssueForRepo(token, { namespace: owner, name: repo }, number, options)
    if (record) {
      const issue = toIssueShape(record, provider, { projection: 'batch' })
      // The record exists but can't be mapped. Returning undefined would tell the caller that the
      // issue is gone, so this item fails instead.
      if (!issue) throw new Error(`GitLab returned issue ${number} without a URL or update time`)
      return issue
    }
    // Undefined is returned when the second request finds nothing either. If it does find the
    // issue, the two answers contradict each other, and the item fails rather than count as
    // deleted.
    if (!(await client.hasIssue(deferred(access), { owner, repo }, number))) return undefined
    throw new Error(`GitLab reported issue ${number} missing, then found it`)
  })
}

/**
 * Reads merge requests with the same double check as readIssues: a record is mapped at once, and a
 * missing one is asked for again before undefined is returned.
 */
export function readPullRequests(
  access: GitLabAccess,
  items: readonly Hook.ItemCoordinate[],
  { currentAccount }: Hook.PullRequestBatchOptions,
) {
  const { api, token, options, client, provider } = access
  return settleEach(access, items, async ({ owner, repo, number }) => {
    const record = await api.getPullRequestForRepo(token, { namespace: owner, name: repo }, number, options)
    if (record) return fromProviderPullRequest(record, provider, { projection: 'batch', currentAccount })
    if (!(await client.getPullRequest(deferred(access), { owner, repo }, number, { strict: true }))) return undefined
    throw new Error(`GitLab reported pull request ${number} missing, then found it`)
  })
}

/**
 * Works in two rounds: the first finds the numbers for each branch, with the limit passed to the
 * search, and the second reads those merge requests through readPullRequests. The searches are
 * passed on settled, in the order of the branches.
 */
export async function readPullRequestsOfBranches(
  access: GitLabAccess,
  branches: readonly Hook.BranchCoordinate[],
  { limit, currentAccount }: Hook.BranchBatchOptions,
) {
  const searches = await settleEach(access, branches, (branch) =>
    access.client.getPullRequestNumbersForBranch(deferred(access), branch, limit),
  )
  return resolvePullRequestNumbers(branches, searches, (items) => readPullRequests(access, items, { currentAccount }))
}

/**
 * Pairs by index, so the nodes must come in the order of the numbers. For the numbers 7 and 9 with
 * the nodes A and undefined, 9 is mapped to undefined.
 */
const byNumber = <Node>(numbers: readonly number[], nodes: readonly Node[]) =>
  new Map(numbers.map((number, i) => [number, nodes[i]]))

export async function readIssueEtagFields(
  access: GitLabAccess,
  items: readonly Hook.ItemCoordinate[],
  { etagIncludes }: Hook.IssueEtagOptions,
) {
  // The helper is named for pull requests, but what it reads and how it maps a node come from the
  // callbacks, so issues can go through it too. A state other than closed counts as opened.
  const settled = await readPullRequestsBatched(
    items,
    mostIidsPerRequest,
    async (project, numbers) =>
      byNumber(
        numbers,
        await access.client.getIssuesEtagFields(deferred(access), fullPathOf(project), numbers, etagIncludes),
      ),
    ({ state, updatedAt, upvotes }): IssueEtagFields => ({
      state: state === 'closed' ? 'closed' : 'opened',
      updatedDate: records.toDate(updatedAt),
      thumbsUpCount: upvotes,
    }),
  )
  throwIfCancelled(access.call.signal)
  return settled
}

/**
 * The values must come out as they do in a full read, or an unchanged merge request would get a
 * different etag. So GitLab's values are first mapped to those of the records and then by the
 * mapper that the git hosts share.
 */
function toEtagFields(node: MergeRequestEtagNode, includes: readonly string[]): PullRequestEtagFields {
  // A node without diff refs gets an empty head. The mergeable state is left out altogether, not
  // set to undefined, unless it was asked for.
  return {
    state: toPullRequestState(records.mapGitLabState(node.state)),
    isDraft: node.draft,
    updatedDate: records.toDate(node.updatedAt),
    headSha: node.diffRefs?.headSha ?? '',
    ...(includes.includes('mergeable') && {
      mergeableState: toMergeableState(records.toMergeableState(node.mergeStatusEnum, node.detailedMergeStatus)),
    }),
    reviewDecision: toReviewDecision(records.reviewDecisionOf(node)),
    statusCheckRollupState: toStatusCheckRollupState(records.buildStatusesOf(node)),
  }
}

export async function readPullRequestEtagFields(
  access: GitLabAccess,
  items: readonly Hook.ItemCoordinate[],
  { etagIncludes = [] }: Hook.PullRequestEtagOptions,
) {
  // With checks a request takes at most 10 numbers, so 25 merge requests of one project need three
  // requests. Without them the general limit applies.
  const settled = await readPullRequestsBatched(
    items,
    etagIncludes.includes('checks') ? iidsPerRequestWithChecks : mostIidsPerRequest,
    async (project, numbers) =>
      byNumber(
        numbers,
        await access.client.getMergeRequestsEtagFields(deferred(access), fullPathOf(project), numbers, etagIncludes),
      ),
    (node) => toEtagFields(node, etagIncludes),
  )
  // As in settleEach, a cancelled batch must reject as a whole.
  throwIfCancelled(access.call.signal)
  return settled
}
