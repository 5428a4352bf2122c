/*
 * Reads the lists of pull requests and issues that span repositories: a paged one of the person's
 * or a scope's pull requests, and two unpaged ones for chosen repositories. The paged list without
 * a scope is read on to its end by `useReadOn`, reports its warnings and stores its first page,
 * which serves as a placeholder at a later start. The repository lists bring their request into
 * one form before it becomes key and argument, and turn a method that the back end does not offer
 * into an empty answer.
 */
import { keepPreviousData, useInfiniteQuery, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { PullRequestPage, RepositoryIssueList, RepositoryPullRequestList } from '#common/providers/read-answers.ts'
import type { PullRequestListRequest, RepositoryListRequest } from '#common/providers/read-requests.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { isMethodNotOffered } from '#ui/foundation/client/errors.ts'
import { observeProviderWarnings } from '#ui/foundation/providers/warnings.ts'
import { dropDeletedIssues } from '../issues/deleted-issues.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import { staleTimes } from '#ui/work/hosts/stale-times.ts'
import { persistedPullRequests } from '../stored/persisted-lists.ts'
import { useVisibleResult } from '../visibility/hidden-scope.ts'
import { hiddenFilters } from '../visibility/list-filters.ts'
import { useIsCurrentResult } from '../warnings/current-result.ts'
import { firstPageRequest, nextPageRequest, type PagedList } from './paged-list.ts'
import { readCurrent } from './read-current.ts'
import { useReadOn } from './use-read-on.ts'

type PullRequestList = PagedList<PullRequestPage>
/**
 * The part of a request that selects the list. Page and cursor are left out, as they come from the
 * paging.
 */
export type PullRequestScope = Pick<PullRequestListRequest, 'filter' | 'state' | 'visibility'>

/** The person's pull requests, or those of a scope. `isCurrent` tells whether what is shown is the newest answer. */
export function useAllPullRequests(scope?: PullRequestScope, { enabled = true }: { enabled?: boolean } = {}) {
  const { provider } = useBackendClient()
  const queryClient = useQueryClient()
  // A scoped list has its own entry, but under the same root, so `invalidateProviderLists`, which
  // searches by that root, finds it as well.
  const queryKey = scope ? [...queryKeys.pullRequestsRoot(), 'scoped', scope] : queryKeys.allPullRequests()
  const result = useInfiniteQuery({
    queryKey,
    // The page parameter is `{ page: 1 }` at first. An answer for page 1 with more to come and the
    // cursor `abc` leads to `{ page: 2, cursor: 'abc' }`. The scope goes along with each page,
    // since a cursor belongs to the selection it was given for.
    queryFn: ({ pageParam, signal }) =>
      readCurrent(() => withAbortSignal(provider, { signal }).listAllPullRequests({ ...pageParam, ...scope })),
    initialPageParam: firstPageRequest,
    // Undefined from `nextPageRequest` means that there is no further page: `hasNextPage` turns
    // false, and `useReadOn` stops.
    getNextPageParam: (page) => nextPageRequest(page),
    enabled: useEnabledWithAccess(enabled),
    staleTime: staleTimes.pullRequests,
    // When the key changes, the list shown before stays until the new one is there. With none
    // before, only the list without a scope falls back to the stored one, which holds the person's
    // own pull requests and would be wrong for a scope. `useReadOn` does not page on from a
    // placeholder.
    placeholderData: (previous?: PullRequestList) => previous ?? (scope ? undefined : persistedPullRequests.read()),
  })
  const isCurrent = useIsCurrentResult(queryClient, queryKey, result)
  const { data } = result
  const isScoped = scope !== undefined
  // The back end has the person's pull requests of all hosts and only hands them out in pages, one host after the other:
  // whoever saw the first ones alone would miss reviews, and search in vain.
  useReadOn(result, enabled && !isScoped)
  useEffect(() => {
    if (!data || !isCurrent()) return
    // Taken from all pages so far and not just from the newest, so that a report also holds what
    // earlier pages have warned of.
    const warnings = data.pages.flatMap((page) => page.warnings)
    if (!isScoped) observeProviderWarnings(queryClient, { source: 'pull-requests', warnings })
    const [first] = data.pages
    // Asked of the cache when the effect runs, because a list can be invalidated while its data
    // stays the same.
    const isInvalid = queryClient.getQueryState(queryKeys.allPullRequests())?.isInvalidated
    // Three things keep a page out of the store: a scope, as its rows are another selection; an
    // invalidated list, as its rows are out of date; and a failed fetch, as rows may be missing.
    // An empty first page is written, so that finished pull requests do not come back at the next
    // start.
    if (!isScoped && !isInvalid && first && !first.fetchFailed) persistedPullRequests.write(first.pullRequests)
  }, [queryClient, data, isCurrent, isScoped])
  return { ...useVisibleResult(result, hiddenFilters.allPullRequests), isCurrent }
}

export interface RepositoryListOptions {
  params?: RepositoryListRequest
  /** While another selection is read, the list stays. It holds all repositories, whichever were named. */
  keepPrevious?: boolean
  enabled?: boolean
}

/**
 * The fields that both repository lists share. Each hook adds its own empty rows.
 */
const unavailable = {
  warnings: [],
  page: { currentPage: 1, itemsPerPage: 0 },
  hasMore: false,
  skippedRepos: [],
  cappedRepos: [],
  pendingRepos: [],
  listedRepos: [],
}

/** Back ends without these lists answer as if there were no repository. */
const orUnavailable =
  <Empty>(empty: Empty) =>
  (err: unknown): Empty => {
    // The empty answer counts as a success and is cached like any other. Other errors are thrown
    // on, so that a failed read does not pass for an empty list.
    if (isMethodNotOffered(err)) return empty
    throw err
  }

/**
 * Gives equal selections the same cache entry, whatever their order, case or repeats: `[' Org/B ',
 * 'org/a', 'ORG/b', '']` becomes `['org/a', 'org/b']`. The limit in days is tested against
 * undefined, so a zero is kept.
 */
const normalizeParams = ({ includeRepos = [], updatedWithinDays }: RepositoryListRequest = {}) => ({
  ...(updatedWithinDays !== undefined && { updatedWithinDays }),
  includeRepos: [...new Set(includeRepos.map((name) => name.trim().toLowerCase()))].filter(Boolean).toSorted(),
})

/** The open pull requests of the person's repositories. */
export function useRepoPullRequests({ params, keepPrevious = false, enabled = true }: RepositoryListOptions = {}) {
  const { provider } = useBackendClient()
  const request = normalizeParams(params)
  const result = useQuery({
    queryKey: queryKeys.repoPullRequests(request),
    queryFn: ({ signal }): Promise<RepositoryPullRequestList> =>
      readCurrent(() => withAbortSignal(provider, { signal }).listRepoPullRequests(request)).catch(
        orUnavailable({ pullRequests: [], ...unavailable }),
      ),
    enabled: useEnabledWithAccess(enabled),
    staleTime: staleTimes.repositoryLists,
    ...(keepPrevious && { placeholderData: keepPreviousData }),
  })
  return useVisibleResult(result, hiddenFilters.repoPullRequests)
}

/** The open issues of the person's repositories. */
export function useRepoIssues({ params, keepPrevious = false, enabled = true }: RepositoryListOptions = {}) {
  const { provider } = useBackendClient()
  const queryClient = useQueryClient()
  const request = normalizeParams(params)
  const result = useQuery({
    queryKey: queryKeys.repoIssues(request),
    queryFn: async ({ signal }): Promise<RepositoryIssueList> => {
      const answer = await readCurrent(() => withAbortSignal(provider, { signal }).listRepoIssues(request)).catch(
        orUnavailable({ issues: [], ...unavailable }),
      )
      // Applied before the answer is cached, so each reader of this entry gets the list that
      // `dropDeletedIssues` returns.
      return dropDeletedIssues(queryClient, answer)
    },
    enabled: useEnabledWithAccess(enabled),
    staleTime: staleTimes.repositoryLists,
    ...(keepPrevious && { placeholderData: keepPreviousData }),
  })
  return useVisibleResult(result, hiddenFilters.repoIssues, result.data?.issues)
}
