/*
 * Searches GitLab's issues and merge requests and counts matches. A paged search turns its query
 * into search lists, reads their next pages through readScopesPage, keeps one row per id, then
 * sorts the rows and maps them to models. Counting uses the same list builders, but asks each list
 * for a single row and adds up the reported totals. The text search stands apart: it builds its
 * own addresses, has no cursor and interleaves the results up to a fixed limit.
 */
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { compareIssueRecords } from '#backend/providers/clients/core/issue-order.ts'
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { readPagedResult } from '#backend/providers/clients/facade/paged-result.ts'
import { interleave, searchLimit } from '#backend/providers/clients/gitlab/app/merge-requests.ts'
import {
  issueSearchLists,
  mergeRequestSearchLists,
  type SearchList,
} from '#backend/providers/clients/gitlab/app/search-lists.ts'
import {
  fromRestIssue,
  fromRestMergeRequest,
  type RestIssue,
  type RestMergeRequest,
} from '#backend/providers/clients/gitlab/model/rest-records.ts'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { toItemAccount, toIssueShape } from '#common/providers/models/issue-mappers.ts'
import type { RepositoryDescriptor } from '#common/providers/models/item-parts.ts'
import type { PullRequest, PullRequestState } from '#common/providers/models/pull-request.ts'
import {
  defaultSort,
  type IssueSearchCriteria,
  type PullRequestSearchCriteria,
} from '#common/providers/search-criteria.ts'
import type * as Hook from '../git-host/hook-types.ts'
import { fromProviderPullRequest, toProviderPullRequestStates } from '../git-host/pull-request-mapper.ts'
import { readScopesPage } from '../git-host/scope-pages.ts'
import type { GitLabAccess } from './access.ts'

/** Reads the next page of each list that has one, and answers each row once. */
async function readLists<Row extends { id: number }>(
  { client, call, token }: GitLabAccess,
  lists: readonly SearchList[],
  { cursor, pageSize }: { cursor?: string; pageSize?: number },
): Promise<Hook.SearchPage<Row>> {
  // GitLab serves at most 100 rows per page, so a larger wish is cut down.
  const size = clampPageSize(pageSize, 100, 100)
  const readers = lists.map((list) => ({
    key: list.key,
    scope: { providerId: token.providerId, repositoryId: list.repositoryId },
    // The position holds a page number. Without one the list begins with page 1.
    readPage: (position?: string) =>
      readPagedResult({}, position, ({ page = 1 }: { page?: number }) => client.readSearchList(call, list, page, size)),
  }))
  const { values, paging, metadata } = await readScopesPage(readers, cursor)
  // A row found by several lists appears once, with its last copy in the place of the first. The
  // id must be the global one, as the number within a project repeats across projects. The cast
  // isn't checked, so the caller has to choose the Row that fits its lists.
  return {
    values: [...new Map((values as Row[]).map((row) => [row.id, row])).values()],
    hasMore: paging?.more ?? false,
    cursor: paging?.more ? paging.cursor : undefined,
    page: paging?.page,
    truncated: paging?.truncated,
    metadata,
  }
}

export async function searchIssuesPage(
  access: GitLabAccess,
  query: Hook.IssuePageQuery,
): Promise<Hook.IssueSearchPage> {
  // Issue lists don't depend on the user, so both requests can run together. Merge request lists
  // need the username first.
  const [user, page] = await Promise.all([
    access.getCurrentUser(),
    readLists<RestIssue>(access, issueSearchLists(query), query),
  ])
  const options = { projection: 'search', viewer: user && toItemAccount(user) } as const
  // Each list is ordered only in itself, so the combined page is sorted again by the same
  // criterion. The order holds within this page, not across pages.
  const records = page.values.map(fromRestIssue).sort(compareIssueRecords(query.criteria?.sort ?? defaultSort))
  return { ...page, values: records.flatMap((record) => toIssueShape(record, access.provider, options) ?? []) }
}

const listsOfMergeRequests = async (access: GitLabAccess, scope: Hook.SearchScope<PullRequestSearchCriteria>) =>
  mergeRequestSearchLists(scope, (await access.getCurrentUser())?.username ?? undefined)

/**
 * Searches merge requests. The rows are always summaries, because GitLab's searchable lists contain neither reviews nor
 * checks.
 */
export async function searchMergeRequestsPage(
  access: GitLabAccess,
  query: Hook.PullRequestPageQuery,
): Promise<Hook.PullRequestSearchPage> {
  const page = await readLists<RestMergeRequest>(access, await listsOfMergeRequests(access, query), query)
  // The sort has the form 'created:asc'. Any field but 'created' compares update times, and any
  // direction but 'asc' puts the latest first.
  const [field, direction] = (query.criteria?.sort ?? defaultSort).split(':')
  const timeOf = (row: RestMergeRequest) => Date.parse(field === 'created' ? row.created_at : row.updated_at)
  // With times 1000 and 3000 and a descending sort, (1000 - 3000) × -1 = 2000 is positive, so the
  // later row moves ahead. Sorting in place is fine here, because readLists built the array for
  // this call.
  const rows = page.values.sort((a, b) => (timeOf(a) - timeOf(b)) * (direction === 'asc' ? 1 : -1))
  return {
    ...page,
    values: rows.map((row) =>
      fromProviderPullRequest(fromRestMergeRequest(row), access.provider, { projection: 'search-summary' }),
    ),
  }
}

/**
 * Counts the matches in scopes. Each has only one relationship, so its lists don't overlap and their totals can be
 * added up.
 */
async function count<Scope>(
  { client, call }: GitLabAccess,
  scopes: readonly Scope[],
  listsOf: (scope: Scope) => SearchList[] | Promise<SearchList[]>,
) {
  // Outcomes are settled for each scope, so a failing scope doesn't take the other counts with it.
  const counts = await mapSettledWithConcurrency(
    scopes,
    providerConcurrency,
    async (scope): Promise<Hook.SearchCount> => {
      let total = 0
      // The lists of a scope are read one after another, so the concurrency limit for scopes also
      // limits the requests for lists.
      for (const list of await listsOf(scope)) {
        // Only the total matters, so one row of the first page is enough.
        const found = (await client.readSearchList(call, list, 1, 1)).pageInfo?.totalCount
        // One unknown total makes the sum meaningless: 40 plus unknown must not be shown as 40.
        // The remaining lists are then not read. A total of 0 is a valid count, hence the
        // comparison with undefined.
        if (found === undefined) return { exceedsProviderLimit: true }
        total += found
      }
      return { count: total }
    },
  )
  // Settling would otherwise turn a cancellation into failed counts, so it is raised here for the
  // whole call.
  throwIfCancelled(call.signal)
  return counts
}

export const countIssues = (access: GitLabAccess, scopes: readonly Hook.SearchScope<IssueSearchCriteria>[]) =>
  count(access, scopes, issueSearchLists)

export const countMergeRequests = (
  access: GitLabAccess,
  scopes: readonly Hook.SearchScope<PullRequestSearchCriteria>[],
) => count(access, scopes, (scope) => listsOfMergeRequests(access, scope))

/**
 * The few best matches for a text: in the projects, or without any among the merge requests that the user wrote or is
 * assigned to.
 */
export async function searchMergeRequestsByText(
  { client, call, provider }: GitLabAccess,
  search: string,
  repositories: readonly RepositoryDescriptor[] | undefined,
  include: readonly PullRequestState[] | undefined,
): Promise<PullRequest[]> {
  // Each list may fill the whole answer alone, so each is asked for as many rows as the answer can
  // hold.
  const query = { search, order_by: 'updated_at', per_page: searchLimit }
  // An empty array counts as no projects. GitLab expects a project's full path as one encoded
  // segment, so owner and name are joined before the path tag receives them.
  const addresses = repositories?.length
    ? repositories.map(({ owner, name }) => withQuery(path`v4/projects/${`${owner}/${name}`}/merge_requests`, query))
    : ['created_by_me', 'assigned_to_me'].map((scope) => withQuery('v4/merge_requests', { ...query, scope }))
  const states = include?.length ? toProviderPullRequestStates(include) : undefined
  const lists = await mapWithConcurrency(addresses, providerConcurrency, (address) =>
    client.searchMergeRequests(call, address, states),
  )
  return interleave(lists, searchLimit).map((row) =>
    fromProviderPullRequest(fromRestMergeRequest(row), provider, { projection: 'text-search' }),
  )
}
