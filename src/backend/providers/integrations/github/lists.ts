/*
 * Translates requests for lists of pull requests and issues into calls of the GitHub client, and
 * shapes its pages and counts into what the hooks return. Searches take repositories as
 * `owner/name` paths, while the issue list of repositories hands them on as owner and name.
 * Nothing is kept between calls; what a call needs comes with `GitHubAccess`. Requests that cannot
 * be served in this form are refused with `ProviderReadUnsupportedError` before the client is
 * asked.
 */
import { ProviderReadUnsupportedError } from '#backend/providers/clients/core/errors.ts'
import { noCursor, type PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import { searchResultLimit } from '#backend/providers/clients/github/search/aliased-search.ts'
import type { ItemAccount } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import {
  isRepositoryList,
  type IssueFilter,
  type PullRequestFilter,
  type PullRequestSearchCriteria,
  type RepositoriesInput,
  type RepositoryInput,
} from '#common/providers/search-criteria.ts'
import type * as Hook from '../git-host/hook-types.ts'
import { readIssuesByFilter } from '../git-host/issues-by-filter.ts'
import type { GitHubAccess } from './access.ts'

/**
 * All relationships of a person with pull requests. `reviewed-by` is among them, because a given review ends the
 * request for it, while the pull request still concerns the reviewer.
 */
const everyRelationship: PullRequestFilter[] = ['author', 'assignee', 'review-requested', 'reviewed-by', 'mention']

/**
 * Undefined stays undefined and an empty list stays empty, so callers can still tell the two
 * apart.
 */
const pathsOf = (repos: readonly RepositoryInput[] | undefined) =>
  repos?.map(({ namespace, name }) => `${namespace}/${name}`)

export const toGitHubScope = <Scope extends Hook.SearchScope<unknown>>(scope: Scope) => ({
  ...scope,
  repos: pathsOf(scope.repos),
})

/**
 * The order is kept, so a count can be matched to its search by position. A missing count is still
 * fulfilled, with the value undefined, and is thus distinct from a count of 0.
 */
export const toCounts = (counts: readonly (number | undefined)[]): SettledItem<Hook.SearchCount>[] =>
  counts.map((count) => ({
    status: 'fulfilled',
    value: count === undefined ? undefined : { count, providerLimit: searchResultLimit },
  }))

function named({ call }: GitHubAccess, repos: RepositoriesInput): RepositoryInput[] {
  if (isRepositoryList(repos)) return repos
  throw new ProviderReadUnsupportedError(call.integration.name, 'repositories are read by owner and name, not by id.')
}

/** Lists the pull requests of repositories, or without any those that concern the user anywhere. */
export async function listPullRequests(
  access: GitHubAccess,
  repos: RepositoriesInput | undefined,
  { state = [], filters = [], cursor, pageSize, projection }: Hook.PullRequestListOptions,
): Promise<PagedResult<PullRequest>> {
  // Without filters and repositories the search would have no bounds, so every relationship is
  // asked for. With repositories and no filters the list stays empty, and pull requests of anyone
  // are included. An empty `repos` counts as none here.
  const relationships = filters.length > 0 || repos?.length ? [...filters] : everyRelationship
  const { values, hasMore, truncated, metadata, ...page } = await access.client.searchPullRequestsPage(access.call, {
    repos: repos && pathsOf(named(access, repos)),
    criteria: { relationships, states: [state].flat() },
    summary: projection === 'account-summary',
    projection,
    cursor,
    pageSize,
  })
  return { values, paging: { cursor: page.cursor ?? noCursor, more: hasMore, page: page.page, truncated }, metadata }
}

export function listRepositoryIssues(
  access: GitHubAccess,
  repos: RepositoriesInput,
  options: Hook.IssueListOptions,
  findViewer: () => Promise<ItemAccount | undefined>,
): Promise<Hook.RepositoryIssuesPage> {
  const { api, token, call } = access
  // There is a single scope, because one call covers all the repositories. Ids are refused when a
  // page is read, not when the list is set up.
  return readIssuesByFilter(options, findViewer, (filters) => [
    {
      key: 'repos',
      scope: { providerId: call.integration.id },
      // The later spreads win: the filters override the options of the access, and the cursor of
      // this page overrides both.
      readPage: (cursor) =>
        api.getIssuesForRepos(token, named(access, repos), { ...access.options, ...filters, cursor }),
    },
  ])
}

export function listMyIssues(
  { client, call }: GitHubAccess,
  repos: string[] | undefined,
  { filters = [], ...options }: Omit<Hook.IssueListOptions, 'signal'>,
) {
  // With repositories given, `includeAllAssignees` is allowed and passed on with the other
  // options.
  if (!repos?.length && options.includeAllAssignees) {
    const detail =
      '`includeAllAssignees` is not supported for account-wide issue reads; scope the read to repositories instead.'
    throw new ProviderReadUnsupportedError(call.integration.name, detail)
  }
  const has = (filter: IssueFilter) => filters.includes(filter)
  // No filters gives undefined rather than three times false, which leaves the choice to the
  // client. `['author']` gives authored true and the other two false.
  const categories =
    filters.length > 0 ? { authored: has('author'), assigned: has('assignee'), mentioned: has('mention') } : undefined
  return client.searchMyIssues(call, { ...options, repos, categories, includeBody: true })
}

/** Searches pull requests by a text. Only the first page is read. */
export async function searchPullRequests(
  { client, call }: GitHubAccess,
  repos: RepositoryInput[] | undefined,
  criteria: PullRequestSearchCriteria,
) {
  return (await client.searchPullRequestsPage(call, { repos: pathsOf(repos), criteria })).values
}
