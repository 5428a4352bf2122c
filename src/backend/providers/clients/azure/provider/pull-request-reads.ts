/*
 * Lists pull requests of a repository, a project or several of either, and reads single ones,
 * their merge status and their description. Listings go through readList, which sends the filters
 * as one query, and then toRecords, which maps the rows and filters by state once more. One
 * collection gives numbered pages, while several give only their first pages, with metadata about
 * failures and lists that may go on. Clone addresses need further requests, which are made only on
 * demand.
 */
import { isCancellation, throwIfCancelled } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type {
  ProviderPage,
  ProviderPullRequestRecord,
  ProviderPullRequestState,
} from '#common/providers/provider-records.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { CollectionScope } from '#common/providers/reads/read-metadata.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { runCollectionReads } from '#backend/providers/clients/core/collection-reads.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { mapReadableRows } from '#backend/providers/clients/core/readable-rows.ts'
import type { ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import { sameAzureName } from '../model/addresses.ts'
import { type RemoteInfoByRepoId, toAzurePullRequestRecord } from '../model/pull-request-record.ts'
import type { AzureList, AzurePullRequest, AzureRepository } from '../model/wire.ts'
import { readPullRequest } from '../rest/pull-request-requests.ts'
import type { AzureRestContext, CreateRestContext } from '../rest/rest-context.ts'
import type { AzureProjectScope } from '../rest/work-item-requests.ts'
import { getRepoApiUrl, requireProject } from '../rest/repository-address.ts'

const defaultPageSize = 100
const maxPageSize = 1000
const remoteInfoConcurrency = 10

export interface AzurePullRequestFilters {
  /** The states to list; only open pull requests when absent. */
  states?: readonly ProviderPullRequestState[]
  /** The id of the author's identity. Azure filters by nothing else, so `reviewerId` is one, too. */
  authorLogin?: string
  assigneeLogins?: readonly string[]
  reviewerId?: string
  page?: number
  pageSize?: number
  includeRemoteInfo?: boolean
}

/**
 * A raw row with the organization it was read from. Rows of several collections are joined into
 * one list before they are mapped, and by then the namespace couldn't be told otherwise.
 */
interface ListedPullRequest {
  id: number
  namespace: string
  raw: AzurePullRequest
}

type PullRequestsPage = Promise<ProviderPage<ProviderPullRequestRecord[]>>

const statusWords = { OPEN: 'active', CLOSED: 'abandoned', MERGED: 'completed' }

/**
 * An empty list means the same as none, which is open pull requests. The Set also removes repeats,
 * so OPEN given twice still counts as one state in readList.
 */
const statesOf = ({ states }: AzurePullRequestFilters) => new Set(states?.length ? states : (['OPEN'] as const))
/**
 * Used both to ask for a page and to judge whether it came back full. The two must agree, or a
 * full page would pass for the last one.
 */
const pageSizeOf = ({ pageSize }: AzurePullRequestFilters) => clampPageSize(pageSize, defaultPageSize, maxPageSize)

/**
 * Names a repository in the metadata, as in 'acme/My Web/a#b'. Nothing is escaped, so it is no
 * part for an address.
 */
const repositoryKey = ({ namespace, project, name }: RepositoryInput) => `${namespace}/${project}/${name}`

const isInProject = (repo: RepositoryInput, { namespace, project }: { namespace: string; project?: string }) =>
  sameAzureName(repo.namespace, namespace) && sameAzureName(repo.project, project)

async function readList(
  rest: AzureRestContext,
  url: string,
  namespace: string,
  filters: AzurePullRequestFilters,
  repositoryId?: string,
): Promise<ListedPullRequest[]> {
  // The query takes one status or 'all'. OPEN alone is asked for as 'active', but OPEN with MERGED
  // asks for 'all', and toRecords then removes the abandoned ones.
  const [onlyState, ...otherStates] = statesOf(filters)
  const pageSize = pageSizeOf(filters)
  // There is room for one reviewer: reviewerId comes first, then the first assignee. Pages count
  // from 1, so page 3 with a size of 2 skips 4 rows.
  const query = {
    'searchCriteria.status': onlyState && otherStates.length === 0 ? statusWords[onlyState] : 'all',
    'searchCriteria.repositoryId': repositoryId,
    'searchCriteria.reviewerId': filters.reviewerId ?? filters.assigneeLogins?.[0],
    'searchCriteria.creatorId': filters.authorLogin,
    $top: pageSize,
    $skip: ((filters.page ?? 1) - 1) * pageSize,
  }
  const { value } = await rest.get<AzureList<AzurePullRequest>>(withQuery(url, query))
  return value.map((raw) => ({ id: raw.pullRequestId, namespace, raw }))
}

function getPullRequestsForRepoBase(rest: AzureRestContext, repo: RepositoryInput, filters: AzurePullRequestFilters) {
  return readList(rest, `${getRepoApiUrl(rest, repo)}/pullRequests`, repo.namespace, filters)
}

/** Lists pull requests of a project, or without one of all projects of the organization that the user can see. */
function getPullRequestsForProjectBase(
  rest: AzureRestContext,
  scope: { namespace: string; project?: string },
  { repo, ...filters }: AzurePullRequestFilters & { repo?: RepositoryInput },
) {
  // A repository outside the scope is refused before any request.
  if (repo && !isInProject(repo, scope)) throw new Error('Could not fetch pull requests, project mismatch')
  const place = rest.collectionUrl(scope.namespace) + (scope.project === undefined ? '' : path`/${scope.project}`)
  return readList(rest, `${place}/_apis/git/pullRequests`, scope.namespace, filters, repo?.id)
}

/**
 * The addresses of repositories. One that can't be read is left out, because its pull requests are still worth showing.
 */
async function fetchRemoteInfoByRepoId(
  rest: AzureRestContext,
  listed: readonly ListedPullRequest[],
): Promise<RemoteInfoByRepoId> {
  // Collects the target repositories and the sources of forks, each id once. A hundred pull
  // requests within one repository therefore cost a single request.
  const namespaces = new Map<string, string>()
  for (const { namespace, raw } of listed) {
    for (const id of [raw.repository?.id, raw.forkSource?.repository.id]) {
      if (id && !namespaces.has(id)) namespaces.set(id, namespace)
    }
  }
  const remoteInfo = new Map<string, { cloneUrlHTTPS: string; cloneUrlSSH: string }>()
  // Failures are settled one by one and not looked at, which is what leaves an unreadable
  // repository out of the map.
  await mapSettledWithConcurrency([...namespaces], remoteInfoConcurrency, async ([id, namespace]) => {
    const url = rest.collectionUrl(namespace) + path`/_apis/git/repositories/${id}`
    const { remoteUrl, sshUrl } = await rest.get<AzureRepository>(url)
    // A repository with only one of the two addresses is left out as well.
    if (remoteUrl && sshUrl) remoteInfo.set(id, { cloneUrlHTTPS: remoteUrl, cloneUrlSSH: sshUrl })
  })
  // The settled reads swallow a cancellation like any other failure. Without this line a cancelled
  // read would go on as if the repositories just couldn't be read.
  throwIfCancelled(rest.signal)
  return remoteInfo
}

async function toRecords(rest: AzureRestContext, listed: ListedPullRequest[], filters: AzurePullRequestFilters) {
  // Stays undefined when addresses weren't asked for, and then no further request is made.
  const remoteInfo = filters.includeRemoteInfo ? await fetchRemoteInfoByRepoId(rest, listed) : undefined
  const states = statesOf(filters)
  const { data, metadata } = mapReadableRows(
    listed,
    ({ namespace, raw }) => toAzurePullRequestRecord(raw, rest.baseUrl, namespace, remoteInfo),
    { rows: 'Azure DevOps pull requests', key: 'id', scope: { providerId: 'azure' } },
  )
  // Has to follow the mapping, since the wanted states are compared with the record's state and
  // not with Azure's word. A page can thus hold fewer records than the page size.
  return { data: data.filter((record) => states.has(record.state)), metadata }
}

/** Makes a page with a number. Azure never says whether more follow, so a full page is taken to have a next one. */
async function toNumberedPage(
  rest: AzureRestContext,
  listed: ListedPullRequest[],
  filters: AzurePullRequestFilters,
): PullRequestsPage {
  const currentPage = filters.page ?? 1
  // Counts the rows as Azure sent them, not the records left after the state filter. With a size
  // of 2, a page of one merged and one abandoned pull request may keep a single record, and more
  // can still follow. If the total is an exact multiple of the size, the last page is empty.
  const hasNextPage = listed.length === pageSizeOf(filters)
  return {
    ...(await toRecords(rest, listed, filters)),
    pageInfo: { hasNextPage, nextPage: hasNextPage ? currentPage + 1 : null, currentPage },
  }
}

/**
 * Reads the first page of each collection and joins the rows. The result has no page info, because
 * one page number couldn't describe several lists.
 */
async function readFirstPages<Collection>(
  rest: AzureRestContext,
  collections: readonly Collection[],
  filters: AzurePullRequestFilters,
  run: (collection: Collection) => Promise<ListedPullRequest[]>,
  toCollectionScope: (collection: Collection) => CollectionScope,
): PullRequestsPage {
  const { successes, metadata } = await runCollectionReads(collections, {
    run,
    toCollectionScope,
    // A full first page may or may not be the whole list, and no second request is made to find
    // out.
    completeness: (listed) => (listed.length === pageSizeOf(filters) ? 'unknown' : 'complete'),
    concurrency: providerConcurrency,
  })
  // Failed collections add no rows here; they are told of in the metadata.
  const listed = successes.flatMap(({ result }) => result)
  // Mapped in one go over all collections, so a repository that occurs in several lists is asked
  // for its addresses once.
  const page = await toRecords(rest, listed, filters)
  // Joins what is known about the collections with what the mapping found out about single rows.
  return { data: page.data, metadata: mergeCompleteness(metadata, page.metadata) }
}

export function azurePullRequestReads(createRestApiContext: CreateRestContext) {
  return {
    async getPullRequestsForRepo(
      input: AzurePullRequestFilters & { repo: RepositoryInput },
      options?: ProviderRequestOptions,
    ): PullRequestsPage {
      const rest = createRestApiContext(options)
      return toNumberedPage(rest, await getPullRequestsForRepoBase(rest, input.repo, input), input)
    },

    async getPullRequestsForProject(
      input: AzurePullRequestFilters & { namespace: string; project?: string; repo?: RepositoryInput },
      options?: ProviderRequestOptions,
    ): PullRequestsPage {
      const rest = createRestApiContext(options)
      return toNumberedPage(rest, await getPullRequestsForProjectBase(rest, input, input), input)
    },

    async getPullRequestsForRepos(
      input: AzurePullRequestFilters & { repos: readonly RepositoryInput[] },
      options?: ProviderRequestOptions,
    ): PullRequestsPage {
      // All repositories are checked before the first request, so a single one without a project
      // rejects the whole call and nothing is sent.
      for (const repo of input.repos) requireProject(repo)
      const rest = createRestApiContext(options)
      // Each read sets the page to 1, whatever page the input carries.
      return readFirstPages(
        rest,
        input.repos,
        input,
        (repo) => getPullRequestsForRepoBase(rest, repo, { ...input, page: 1 }),
        (repo) => ({ providerId: 'azure', projectId: repo.project, repositoryId: repositoryKey(repo) }),
      )
    },

    async getPullRequestsForProjects(
      input: AzurePullRequestFilters & { projects: readonly AzureProjectScope[]; repo?: RepositoryInput },
      options?: ProviderRequestOptions,
    ): PullRequestsPage {
      const { repo } = input
      // The project is needed below to tell which scopes can hold the repository.
      if (repo) requireProject(repo)
      const rest = createRestApiContext(options)
      // Scopes that can't hold the repository are dropped first. Otherwise
      // getPullRequestsForProjectBase would throw for each of them, and they would be counted as
      // failed collections.
      return readFirstPages(
        rest,
        input.projects.filter((scope) => !repo || isInProject(repo, scope)),
        input,
        (scope) => getPullRequestsForProjectBase(rest, scope, { ...input, page: 1 }),
        ({ project }) => ({ providerId: 'azure', projectId: project, repositoryId: repo && repositoryKey(repo) }),
      )
    },

    async getPullRequestForRepo(
      { repo, number, includeRemoteInfo }: { repo: RepositoryInput; number: number; includeRemoteInfo?: boolean },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<ProviderPullRequestRecord>> {
      const rest = createRestApiContext(options)
      const { namespace } = repo
      const raw = await readPullRequest(rest, repo, number)
      // Wraps the pull request as a list of one, so target and fork addresses are found the same
      // way as for listings.
      const remoteInfo = includeRemoteInfo
        ? await fetchRemoteInfoByRepoId(rest, [{ id: number, namespace, raw }])
        : undefined
      return { data: toAzurePullRequestRecord(raw, rest.baseUrl, namespace, remoteInfo) }
    },

    async getAzurePullRequestLastMergeStatus(
      { repo, pullRequestId }: { repo: RepositoryInput; pullRequestId: string | number },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<string>> {
      const rest = createRestApiContext(options)
      const url = getRepoApiUrl(rest, repo) + path`/pullrequests/${pullRequestId}?api-version=6.0`
      // The answer itself may be null. That and a missing merge status both end in the error
      // below.
      const mergeStatus = (await rest.get<AzurePullRequest | null>(url))?.mergeStatus
      if (!mergeStatus) throw new Error('Could not fetch pull request')
      return { data: mergeStatus }
    },

    /** The complete description, which lists cut short. Null when it could not be read. */
    async getPullRequestDescription(
      { repo, number }: { repo: RepositoryInput; number: number },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<{ description: string | null }>> {
      const rest = createRestApiContext(options)
      const url = getRepoApiUrl(rest, repo) + path`/pullrequests/${number}?api-version=6.0`
      try {
        // An empty text means that the pull request has no description, which callers can tell
        // from the null of a failed read.
        return { data: { description: (await rest.get<AzurePullRequest>(url)).description ?? '' } }
      } catch (err) {
        // A cancelled read must not look like a description that couldn't be read, so it is thrown
        // on.
        if (isCancellation(err)) throw err
        return { data: { description: null } }
      }
    },
  }
}
