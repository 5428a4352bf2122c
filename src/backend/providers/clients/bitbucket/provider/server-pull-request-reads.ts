/*
 * Lists pull requests of Bitbucket Server for the current user, for one repository or for many.
 * The methods build a route and a query for a shared reader, which fetches one window per state,
 * joins the windows and drops duplicates. The raw rows are then mapped to records and filtered
 * again, as not every filter goes to the server. The first two reads can be paged; the read of
 * many repositories stops after page 1 and reports through its metadata what is partial.
 */
import type {
  ProviderPage,
  ProviderPullRequestRecord,
  ProviderPullRequestState,
} from '#common/providers/provider-records.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { withQuery } from '#backend/providers/clients/core/addresses.ts'
import { runCollectionReads } from '#backend/providers/clients/core/collection-reads.ts'
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { mapReadableRows } from '#backend/providers/clients/core/readable-rows.ts'
import type { ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import { serverRepositoryRoute, toRepositoryName } from '../host/routes.ts'
import { serverStates, toServerPullRequest } from '../model/server-records.ts'
import type { ServerPage, ServerPullRequest } from '../model/server-wire.ts'
import { type BitbucketConnection, type Connect, repositoryKey } from './connection.ts'
import {
  distinctPullRequests,
  type PullRequestRead,
  readOffsetWindow,
  readWindow,
  recoverBoundary,
} from './pull-request-windows.ts'
import { assertAuthenticatedUser } from './server-users.ts'

const defaultPageSize = 50
const maxPageSize = 500

/**
 * How many pull requests are read beyond a window, so that those with the same update time at its end mostly come in
 * one request.
 */
const lookAhead = 25

/** How many requests may run at once for many repositories. */
const requestBudget = 12

export interface ServerPullRequestFilters {
  /** The states to list; only open pull requests when absent. */
  states?: readonly ProviderPullRequestState[]
  /** The reviewer's user name; `authorLogin` is one, too. */
  reviewerLogin?: string
  /**
   * Not sent to the server, but applied to the rows after they are read, so a page can hold few or
   * no records although more pages follow.
   */
  authorLogin?: string
  /**
   * Counted from 1. The read of many repositories replaces it with 1.
   */
  page?: number
  pageSize?: number
}

const pullRequestRows = { rows: 'Bitbucket pull requests', key: 'id', scope: { providerId: 'bitbucketServer' } }

type Query = Parameters<typeof withQuery>[1]
type Options = ProviderRequestOptions | undefined
type PullRequestsPage = Promise<ProviderPage<ProviderPullRequestRecord[]>>

/**
 * An empty list counts as absent and gives `OPEN`. Duplicates are removed because each state is
 * read separately and the number of states divides the request budget.
 */
const statesOf = ({ states }: ServerPullRequestFilters): ProviderPullRequestState[] => [
  ...new Set(states?.length ? states : (['OPEN'] as const)),
]

/** Makes a reader that requests the same offset and limit only once. */
function createPullRequestRead(
  connection: BitbucketConnection,
  route: string,
  query: Query & { limit: number },
): PullRequestRead {
  // Holds promises, not answers, so a second call shares a request that is still running. A
  // rejected promise stays too, and fails later calls for the same address.
  const pages = new Map<string, Promise<ServerPage<ServerPullRequest>>>()
  return (start, limit = query.limit) => {
    const url = withQuery(route, { ...query, start, limit })
    const page = pages.get(url) ?? connection.get<ServerPage<ServerPullRequest>>(url)
    pages.set(url, page)
    return page
  }
}

/** Reads a page. The server lists one state at a time, so the page holds the same window of each state's list. */
async function getPullRequestsPage(
  connection: BitbucketConnection,
  route: string,
  query: Query,
  filters: ServerPullRequestFilters,
  windowed = true,
): Promise<ProviderPage<ServerPullRequest[]>> {
  const pageSize = clampPageSize(filters.pageSize, defaultPageSize, maxPageSize)
  const currentPage = clampPageSize(filters.page, 1, Infinity)
  // Page 3 with a size of 50 covers the offsets from 100 up to, but not including, 150. With the
  // look-ahead, its default limit is 75.
  const start = (currentPage - 1) * pageSize
  const end = start + pageSize
  const limit = windowed ? pageSize + lookAhead : pageSize

  const windows = await Promise.all(
    statesOf(filters).map(async (state) => {
      const read = createPullRequestRead(connection, route, { state: serverStates[state], ...query, limit })
      return { read, ...(await (windowed ? readWindow : readOffsetWindow)(read, start, end)) }
    }),
  )
  const hasNextPage = windows.some((window) => window.hasNextPage)
  // All states share one page number, so a next page is offered only if every window can continue.
  // `hasNextPage` can therefore be true while `nextPage` is null.
  const nextPage = hasNextPage && windows.every((window) => window.canContinue) ? currentPage + 1 : null
  const values = await Promise.all(
    windows.map(async ({ read, values, mayPassBoundary }) =>
      windowed && nextPage !== null && mayPassBoundary ? recoverBoundary(read, values, start, end) : values,
    ),
  )
  // The states are read by separate requests, so a pull request whose state changes in between can
  // be in two lists.
  return { data: distinctPullRequests(values.flat()), pageInfo: { currentPage, hasNextPage, nextPage } }
}

function getPullRequestsForRepoBase(
  connection: BitbucketConnection,
  repo: RepositoryInput,
  filters: ServerPullRequestFilters,
  windowed: boolean,
) {
  const { reviewerLogin } = filters
  const query = reviewerLogin ? { 'username.1': reviewerLogin, 'role.1': 'REVIEWER' } : {}
  const route = `${serverRepositoryRoute(toRepositoryName(repo))}/pull-requests`
  return getPullRequestsPage(connection, route, query, filters, windowed)
}

function toRecords(values: readonly ServerPullRequest[], filters: ServerPullRequestFilters) {
  const states = statesOf(filters)
  const { data, metadata } = mapReadableRows(values, toServerPullRequest, pullRequestRows)
  const isWanted = ({ author, state }: ProviderPullRequestRecord) =>
    states.includes(state) && (!filters.authorLogin || author?.username === filters.authorLogin)
  return { data: data.filter(isWanted), metadata }
}

export function bitbucketServerPullRequestReads(connect: Connect) {
  return {
    /**
     * All pull requests that the user wrote, reviews or takes part in. With `reviewerLogin`, which must be the user's
     * own, only the reviews.
     */
    async getPullRequestsForCurrentUser(filters: ServerPullRequestFilters, options?: Options): PullRequestsPage {
      const connection = connect(options)
      // Has to come before the read: the dashboard query carries only a role and no user name, so
      // it would list the token owner's reviews whatever login was given.
      if (filters.reviewerLogin) await assertAuthenticatedUser(connection, filters.reviewerLogin)
      const query = { order: 'NEWEST', role: filters.reviewerLogin && 'REVIEWER' }
      const { data, pageInfo } = await getPullRequestsPage(connection, '/dashboard/pull-requests', query, filters)
      return { ...toRecords(data, filters), pageInfo }
    },

    async getPullRequestsForRepo(
      { repo, ...filters }: ServerPullRequestFilters & { repo: RepositoryInput },
      options?: Options,
    ): PullRequestsPage {
      const { data, pageInfo } = await getPullRequestsForRepoBase(connect(options), repo, filters, true)
      return { ...toRecords(data, filters), pageInfo }
    },

    /** Reads the first page of each repository. */
    async getPullRequestsForRepos(
      { repos, ...filters }: ServerPullRequestFilters & { repos: readonly RepositoryInput[] },
      options?: Options,
    ): PullRequestsPage {
      const connection = connect(options)
      const { successes, metadata } = await runCollectionReads(repos, {
        // `page: 1` follows the spread and so overrides the caller's page. Without windowing, the
        // limit is the plain page size and no boundary is recovered.
        run: (repo) => getPullRequestsForRepoBase(connection, repo, { ...filters, page: 1 }, false),
        toCollectionScope: (repo) => ({ providerId: 'bitbucketServer', repositoryId: repositoryKey(repo) }),
        // Each repository is read once per state, so the budget is divided by the number of
        // states: 12 repositories at once for one state, 4 for three.
        completeness: ({ pageInfo }) => (pageInfo?.hasNextPage ? 'partial' : 'complete'),
        concurrency: Math.max(1, Math.floor(requestBudget / statesOf(filters).length)),
      })
      const page = toRecords(
        successes.flatMap(({ result }) => result.data),
        filters,
      )
      // There is no `pageInfo` here, so callers learn from the metadata alone that a repository
      // has more rows.
      return { data: page.data, metadata: mergeCompleteness(metadata, page.metadata) }
    },
  }
}
