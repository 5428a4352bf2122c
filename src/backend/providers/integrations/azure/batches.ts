/*
 * Reads many work items or pull requests at once, so that one failing target does not spoil the
 * others. Most readers map each target to its own request under a shared concurrency limit, and
 * the change fields of work items are read in chunks per project and then dealt back to the
 * targets. Pull requests of branches take two passes: a search finds their numbers, and the batch
 * reader then fetches them whole. Answers follow the order of the targets, and a target without a
 * project fails with an error of its own.
 */
import { ChunkIterator } from '#common/collections/iterators.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { IssueEtagFields, PullRequestEtagFields } from '../frame/etag-fields.ts'
import { toIssueShape } from '#common/providers/models/issue-mappers.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type { ReadProjection } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { toAzurePullRequestEtagFields } from '#backend/providers/clients/azure/model/pull-request-model.ts'
import { lastChangeOf } from '#backend/providers/clients/azure/model/pull-request-rules.ts'
import { toAzureWorkItemEtagFields } from '#backend/providers/clients/azure/model/work-items.ts'
import {
  getAzurePullRequest,
  getAzurePullRequestsForBranch,
} from '#backend/providers/clients/azure/reads/pull-requests.ts'
import { getAzureWorkItem, getAzureWorkItemsEtagFields } from '#backend/providers/clients/azure/reads/work-items.ts'
import { workItemsPerRequest } from '#backend/providers/clients/azure/rest/work-item-requests.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import {
  type BranchPullRequests,
  selectBranchPullRequests,
} from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { resolvePullRequestNumbers } from '../git-host/batches.ts'
import type { BatchAnswer, BranchCoordinate, ItemCoordinate } from '../git-host/hook-types.ts'
import { fromProviderPullRequest } from '../git-host/pull-request-mapper.ts'
import { type AzureAccess, getCollectionApiOptions } from './access.ts'
import type { OrganizationViewers } from './viewers.ts'

const lacksProject = (what: string, number: number) =>
  new Error(`Azure DevOps needs a project to read ${what} ${number}`)

/**
 * Reads each work item with its own request. A missing record gives undefined for that target,
 * whereas a record that can't be turned into an issue is an error.
 */
export function readWorkItemsBatch(
  access: AzureAccess,
  viewers: OrganizationViewers,
  targets: readonly ItemCoordinate[],
): BatchAnswer<Issue> {
  return mapSettledWithConcurrency(targets, providerConcurrency, async ({ owner, project, number }) => {
    if (!project) throw lacksProject('work item', number)
    // The viewer's lookup is started before the item is read and awaited after it, so the two run
    // side by side.
    const viewer = viewers.getOrganizationViewer(access, owner)
    const record = await getAzureWorkItem(
      access.api,
      access.token,
      { namespace: owner, project },
      number,
      getCollectionApiOptions(access, owner),
    )
    if (!record) return undefined
    const issue = toIssueShape(record, access.integration, { projection: 'batch', viewer: await viewer })
    if (!issue) throw new Error(`Azure DevOps returned work item ${number} without a URL or change date`)
    return issue
  })
}

/**
 * Reads one pull request for single and batch callers alike, who differ in the projection. The
 * default options are built from the access and the target's owner; a caller may pass others.
 */
export async function readPullRequest(
  access: AzureAccess,
  viewers: OrganizationViewers,
  { owner, repo, project, number }: ItemCoordinate,
  projection: ReadProjection,
  options = getCollectionApiOptions(access, owner),
): Promise<PullRequest | undefined> {
  if (!project) throw lacksProject('pull request', number)
  const viewer = viewers.getOrganizationViewer(access, owner)
  const repository = { namespace: owner, project, name: repo }
  // The remote info is asked for because the answer should carry the clone addresses, which lists
  // lack.
  const record = await access.api.getPullRequestForRepo(access.token, repository, number, {
    ...options,
    includeRemoteInfo: true,
  })
  return record
    ? fromProviderPullRequest(record, access.integration, { projection, currentAccount: await viewer })
    : undefined
}

export function readPullRequestsBatch(
  access: AzureAccess,
  viewers: OrganizationViewers,
  targets: readonly ItemCoordinate[],
): BatchAnswer<PullRequest> {
  return mapSettledWithConcurrency(targets, providerConcurrency, (target) =>
    readPullRequest(access, viewers, target, 'batch'),
  )
}

/**
 * Reads the fields by which changes of work items are noticed. Azure leaves out deleted and hidden ones alike, so only
 * the full read can say that a work item is gone.
 */
export async function readWorkItemsEtagFields(
  access: AzureAccess,
  targets: readonly ItemCoordinate[],
): BatchAnswer<IssueEtagFields> {
  // The JSON array keeps owner and project apart without a separator that could occur in a name. A
  // missing project becomes null in it, so such targets form groups of their own.
  const keyOf = ({ owner, project }: ItemCoordinate) => JSON.stringify([owner, project])
  const chunks = [...Map.groupBy(targets, keyOf)].flatMap(([key, [first, ...others]]) => {
    // The targets of a group share their project, so looking at the first is enough. A group
    // without one is skipped here and gets its error at the end.
    if (!first?.project) return []
    const scope = { namespace: first.owner, project: first.project }
    // Duplicates are dropped so that an id is asked for once; repeated targets later find the same
    // result.
    const ids = [...new Set([first, ...others].map(({ number }) => number))]
    // A group with more ids than one request may hold is split, and its parts keep the same key.
    return [...new ChunkIterator(ids, workItemsPerRequest)].map((part) => ({ key, scope, ids: part }))
  })

  // Filled by the chunks in whatever order they finish, under the group key followed by the id,
  // such as ["acme","web"]12.
  const results = new Map<string, SettledItem<IssueEtagFields>>()
  await mapSettledWithConcurrency(chunks, providerConcurrency, async ({ key, scope, ids }) => {
    // The promise is not awaited here. Awaiting it inside the loop's try lets a failed request be
    // recorded for every id of the chunk, while a successful one is still made only once.
    const read = getAzureWorkItemsEtagFields(
      access.api,
      access.token,
      scope,
      ids,
      getCollectionApiOptions(access, scope.namespace),
    )
    for (const id of ids) {
      try {
        const found = (await read).find(({ workItem }) => workItem.id === id)
        // An id that Azure left out gets no entry, which is how the code below tells it from a
        // failed read.
        if (found)
          results.set(key + id, {
            status: 'fulfilled',
            value: toAzureWorkItemEtagFields(found.workItem, found.project, found.category),
          })
      } catch (reason) {
        results.set(key + id, { status: 'rejected', reason })
      }
    }
  })

  // When nothing at all was recorded, neither found nor failed, the whole answer is undefined
  // rather than a list of rejections. A target without a project prevents this, as its error has
  // to be reported.
  if (results.size === 0 && targets.every(({ project }) => project)) return undefined
  return targets.map((target) => {
    const { project, number } = target
    const reason = project
      ? new Error(`Azure DevOps did not return work item ${number}`)
      : lacksProject('work item', number)
    // Looks up by the same key as above and falls back to a rejection, so the array has one entry
    // for each target, in order.
    return results.get(keyOf(target) + number) ?? { status: 'rejected', reason }
  })
}

export function readPullRequestsEtagFields(
  access: AzureAccess,
  targets: readonly ItemCoordinate[],
  includes: readonly string[] = [],
): BatchAnswer<PullRequestEtagFields> {
  return mapSettledWithConcurrency(targets, providerConcurrency, async ({ owner, repo, project, number }) => {
    if (!project) throw lacksProject('pull request', number)
    const repository = { namespace: owner, project, name: repo }
    const raw = await getAzurePullRequest(
      access.api,
      access.token,
      repository,
      number,
      getCollectionApiOptions(access, owner),
    )
    // A missing pull request is passed through as it is, without trying to map it.
    return raw && toAzurePullRequestEtagFields(raw, access.integration, includes)
  })
}

/**
 * Reads the pull requests of branches. Lists cut descriptions short and lack clone addresses, so the listed pull
 * requests are then read completely.
 */
export async function readPullRequestsOfBranches(
  access: AzureAccess,
  viewers: OrganizationViewers,
  targets: readonly BranchCoordinate[],
  limit: number,
): BatchAnswer<BranchPullRequests<PullRequest>> {
  const searches = await mapSettledWithConcurrency(
    targets,
    providerConcurrency,
    async ({ owner, repo, project, branch, headOwner }) => {
      // Throwing inside the callback rejects this branch alone. A head owner is refused since the
      // selection below leaves out pull requests from forks.
      if (!project || headOwner)
        throw new Error(`Azure DevOps needs a project and no head owner to find ${branch}'s pull requests`)
      const repository = { namespace: owner, project, name: repo }
      const options = getCollectionApiOptions(access, owner)
      // One more than the limit is asked for to learn whether there are more: with a limit of 10,
      // 11 listed rows mean that the answer is truncated.
      const listed =
        (await getAzurePullRequestsForBranch(access.api, access.token, repository, branch, limit + 1, options)) ?? []
      const { pullRequests: numbers, truncated } = selectBranchPullRequests(listed, {
        // The ref is compared in full, so branch fix/a matches refs/heads/fix/a only. A fork may
        // have a branch of the same name, hence the second test.
        matchesHead: (raw) => raw.sourceRefName === `refs/heads/${branch}` && !raw.forkSource,
        updatedAt: (raw) => lastChangeOf(raw).getTime(),
        map: (raw) => raw.pullRequestId,
        limit,
        hasMore: listed.length > limit,
      })
      return { numbers, truncated }
    },
  )
  // Targets and searches have the same order, which ties the numbers found to their branch. The
  // full reads go through the batch reader above.
  return resolvePullRequestNumbers(targets, searches, (coordinates) =>
    readPullRequestsBatch(access, viewers, coordinates),
  )
}
