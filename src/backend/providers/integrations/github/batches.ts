/** GitHub's batch reads: the items are divided into groups, and each group is one request. */
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { ProviderReadUnsupportedError } from '#backend/providers/clients/core/errors.ts'
import { parsePullRequestActivityCursor } from '#backend/providers/clients/github/activity/activity-cursor.ts'
import { mapSettled } from '#backend/providers/clients/github/app/settled-items.ts'
import { parseCheckRunId } from '#backend/providers/clients/github/model/check-runs.ts'
import {
  mapGitHubState,
  toChangingFacts,
  toGitHubPullRequestModel,
} from '#backend/providers/clients/github/model/item-models.ts'
import type { PullRequestEtagNode } from '#backend/providers/clients/github/model/nodes.ts'
import { isCancellation, throwIfCancelled } from '#common/async/cancellation.ts'
import { ChunkIterator } from '#common/collections/iterators.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { checkRunsDigest, type IssueEtagFields, type PullRequestEtagFields } from '../frame/etag-fields.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { resolvePullRequestNumbers } from '../git-host/batches.ts'
import type * as Hook from '../git-host/hook-types.ts'
import { setViewer } from '../git-host/pull-request-mapper.ts'
import type { GitHubAccess } from './access.ts'

/** The size of a group. It also applies to commits, check logs and activity. */
const pullRequestsPerChunk = 25
/**
 * With these sizes 250 issues take three requests, of 100, 100 and 50, while 60 pull requests take
 * three of 25, 25 and 10.
 */
const issuesPerChunk = 100
/**
 * Applies when the caller leaves the number of lines undefined, as the activity limit below does
 * for its own reads.
 */
const defaultTailLines = 200
const defaultActivityLimit = 30

/** Reads items in groups. When a group fails, only its own items do. */
async function readInChunks<Item, Value>(
  items: readonly Item[],
  size: number,
  readChunk: (chunk: Item[]) => Promise<SettledItem<Value>[]>,
): Promise<SettledItem<Value>[]> {
  // The catch sits on each group, inside the concurrent map, so that one failing request doesn't
  // reject the whole read. It fills the places of the group's items with rejected results that
  // share one reason.
  const chunks = await mapWithConcurrency([...new ChunkIterator([...items], size)], providerConcurrency, (members) =>
    readChunk(members).catch((reason: unknown) => {
      // A cancellation concerns the whole read. Turned into rejected items, it would look like an
      // ordinary failure.
      if (isCancellation(reason)) throw reason
      return members.map((): SettledItem<Value> => ({ status: 'rejected', reason }))
    }),
  )
  return chunks.flat()
}

export const readIssues = ({ client, call }: GitHubAccess, items: readonly Hook.ItemCoordinate[]) =>
  readInChunks(items, issuesPerChunk, (members) => client.getIssuesBatch(call, members, { includeBody: true }))

export async function readPullRequests(
  { client, call }: GitHubAccess,
  items: readonly Hook.ItemCoordinate[],
  options: Hook.PullRequestBatchOptions,
) {
  const nodes = await readInChunks(items, pullRequestsPerChunk, (members) =>
    client.getPullRequestsBatch(call, members, options),
  )
  return mapSettled(nodes, (node) => {
    const pullRequest = toGitHubPullRequestModel(node, call.integration, 'batch')
    // Without an account, the model stays as `toGitHubPullRequestModel` made it.
    if (options.currentAccount) setViewer(pullRequest, options.currentAccount)
    return pullRequest
  })
}

/**
 * Works in two steps: each branch is searched for the numbers of its pull requests, and then
 * `readPullRequests` reads those numbers in groups.
 */
export async function readPullRequestsOfBranches(
  access: GitHubAccess,
  branches: readonly Hook.BranchCoordinate[],
  { limit, currentAccount }: Hook.BranchBatchOptions,
) {
  const { client, call } = access
  // A branch search that ends in "not found" counts as a branch without pull requests, not as a
  // failure.
  const searches = await mapSettledWithConcurrency(branches, providerConcurrency, (branch) =>
    orWhenNotFound(client.getPullRequestNumbersForBranch(call, branch, limit), { numbers: [], truncated: false }),
  )
  // The settled map can hold a cancellation as just another rejected search, so it is thrown here,
  // before the second step sends requests.
  throwIfCancelled(call.signal)
  return resolvePullRequestNumbers(branches, searches, (items) => readPullRequests(access, items, { currentAccount }))
}

/**
 * The gate wraps the request of each group, not the read as a whole, so it can hold back groups
 * one by one.
 */
export const readPullRequestsOfCommits = (
  { client, call }: GitHubAccess,
  repository: Hook.RepositoryCoordinate,
  shas: readonly string[],
  options: { mergeQueue?: boolean },
  gate: Hook.FanOutGate,
) =>
  readInChunks(shas, pullRequestsPerChunk, (members) =>
    gate(() => client.getPullRequestsForCommits(call, repository, members, options)),
  )

export async function readIssueEtagFields(
  { client, call }: GitHubAccess,
  items: readonly Hook.ItemCoordinate[],
  { etagIncludes = [] }: Hook.IssueEtagOptions,
) {
  const nodes = await readInChunks(items, issuesPerChunk, (members) =>
    client.getIssuesEtagFieldsBatch(call, members, etagIncludes),
  )
  // Uses the model's state names and a real date rather than GitHub's raw values. The count stays
  // undefined if the reactions were not read.
  return mapSettled(nodes, ({ state, updatedAt, reactions }): IssueEtagFields => ({
    state: mapGitHubState(state),
    updatedDate: new Date(updatedAt),
    thumbsUpCount: reactions?.totalCount,
  }))
}

function gitHubPullRequestEtagFields(node: PullRequestEtagNode): PullRequestEtagFields {
  // These facts are taken out of the spread because the etag needs them in a reduced form. Left in
  // `facts`, they would reach the result whole.
  const { mergeQueue, mergeQueueRemoval, mergeQueueRequired, checkRuns, checkRunsTruncated, ...facts } =
    toChangingFacts(node)
  // `mergeQueueRead` tells a queue that was read and found empty from one that was not read: a
  // `mergeQueueRequired` of false gives true, and only undefined gives undefined.
  return {
    ...facts,
    headSha: node.headRefOid,
    mergeQueue: mergeQueue && { state: mergeQueue.state, enqueuedAt: mergeQueue.enqueuedAt },
    mergeQueueRemovedAt: mergeQueueRemoval?.removedAt,
    mergeQueueRead: mergeQueueRequired === undefined ? undefined : true,
    checkRuns: checkRuns && checkRunsDigest(checkRuns, checkRunsTruncated),
  }
}

export async function readPullRequestEtagFields(
  { client, call }: GitHubAccess,
  items: readonly Hook.ItemCoordinate[],
  options: Hook.PullRequestEtagOptions,
) {
  const read = (members: Hook.ItemCoordinate[]) => client.getPullRequestsEtagFieldsBatch(call, members, options)
  return mapSettled(await readInChunks(items, pullRequestsPerChunk, read), gitHubPullRequestEtagFields)
}

export async function readCheckLogs(
  { client, call }: GitHubAccess,
  items: readonly Hook.CheckLogItem[],
  tailLines = defaultTailLines,
) {
  // All ids are parsed before the first request. One that can't be parsed makes the whole call
  // throw, unlike a failed group, which rejects only its own items.
  const references = items.map(({ owner, repo, checkRunId }) => {
    const ref = parseCheckRunId(checkRunId)
    if (ref) return { owner, repo, ref }
    throw new ProviderReadUnsupportedError(
      call.integration.name,
      `check run id '${checkRunId}' is not one a pull request read returned.`,
    )
  })
  return readInChunks(references, pullRequestsPerChunk, (members) => client.getCheckRunLogs(call, members, tailLines))
}

export async function readActivity(
  { client, call }: GitHubAccess,
  items: readonly Hook.ActivityItem[],
  limit = defaultActivityLimit,
) {
  const targets = items.map(({ owner, repo, number, cursor: text }) => {
    const cursor = text === undefined ? undefined : parsePullRequestActivityCursor(text)
    // No cursor is valid and passes as undefined. A cursor that is given but can't be parsed
    // throws for the whole call, rather than being taken for a missing one.
    if (text === undefined || cursor) return { owner, repo, number, cursor }
    throw new ProviderReadUnsupportedError(
      call.integration.name,
      `cursor '${text}' is not one a pull request activity read returned.`,
    )
  })
  return readInChunks(targets, pullRequestsPerChunk, (members) => client.getPullRequestActivity(call, members, limit))
}
