/*
 * Defines the queries behind the issue lists and the hook that shows them. `issueListQuery` picks
 * one of two kinds: lists with a filter or of everybody's issues go straight from the back end to
 * the query, while the person's own inbox passes through the page cache, which also decides what
 * is stored. In both, issues deleted meanwhile are taken out before a page is returned.
 * `useIssueList` adds the access check and hides what the person doesn't want to see.
 */
import {
  CancelledError,
  infiniteQueryOptions,
  useInfiniteQuery,
  useQueryClient,
  type QueryClient,
} from '@tanstack/react-query'
import type { IssuePage } from '#common/providers/read-answers.ts'
import type { ProviderFilter } from '#common/providers/read-requests.ts'
import { toKeyPart } from '#ui/foundation/cache/key-family.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { firstPageRequest, nextPageRequest, type PagedList, type PageRequest } from '../lists/paged-list.ts'
import { mostTries, readCurrent } from '../lists/read-current.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import { staleTimes } from '#ui/work/hosts/stale-times.ts'
import { persistedIssues } from '../stored/persisted-lists.ts'
import { todoReadHealthQuery } from '../todo-read-health.ts'
import { useVisibleResult } from '../visibility/hidden-scope.ts'
import { hiddenFilters } from '../visibility/list-filters.ts'
import { shareAllVisibleList } from './all-visible-issues.ts'
import { dropDeletedIssues } from './deleted-issues.ts'
import { issueInboxPageCache } from './issue-inbox-page-cache.ts'

export interface IssueListOptions {
  /** `all`: everybody's issues that the person can see. */
  scope?: 'mine' | 'all'
  /** Limits the list to one provider. */
  filter?: ProviderFilter
}

type ProviderClient = Pick<BackendClient, 'provider'>

const paging = {
  initialPageParam: firstPageRequest,
  getNextPageParam: (page: IssuePage) => nextPageRequest(page),
  staleTime: staleTimes.issues,
}

/**
 * Scope and filter are both part of the key, so each combination is cached as a list of its own.
 * Without a filter this is the list of everybody's issues, which has its own structural sharing
 * against overtaken answers.
 */
const scopedListQuery = ({ provider }: ProviderClient, queryClient: QueryClient, { scope, filter }: IssueListOptions) =>
  infiniteQueryOptions({
    ...paging,
    queryKey: filter
      ? queryKeys.allIssuesFiltered(String(toKeyPart({ scope, ...filter })), filter.providerId)
      : queryKeys.allVisibleIssues(),
    async queryFn({ pageParam, signal }): Promise<IssuePage> {
      const reads = withAbortSignal(provider, { signal })
      const page = await readCurrent<IssuePage>(() =>
        filter
          ? reads.listAllIssues({ ...pageParam, filter, ...(scope === 'all' && { includeAllAssignees: true }) })
          : reads.listAllVisibleIssues(pageParam),
      )
      return dropDeletedIssues(queryClient, page)
    },
    ...(filter ? {} : { structuralSharing: shareAllVisibleList(queryClient) }),
    meta: filter?.installation ? { issueHosts: [filter.installation, URL.parse(filter.installation)?.host] } : {},
  })

/** Every window gets each page that one of them reads, so the newest version of a page is not always the last answer. */
const ownListQuery = (client: ProviderClient, queryClient: QueryClient) =>
  infiniteQueryOptions({
    ...paging,
    queryKey: queryKeys.allIssues(),
    async queryFn({ pageParam, signal }): Promise<IssuePage> {
      try {
        const page = await issueInboxPageCache(queryClient).read(pageParam, () =>
          fetchOwnPage(client, queryClient, pageParam, signal),
        )
        // Only the first page is stored for the next start, and not when a fetch failed: the
        // earlier stored rows then stay.
        if (pageParam.page === 1 && !page.fetchFailed) persistedIssues.write(page.issues)
        return page
      } catch (err) {
        // Thrown alone, it would leave the query waiting for an answer.
        const isSilent = err instanceof CancelledError && err.silent
        // If the signal is aborted, the query has been cancelled already and needs no second
        // cancellation.
        if (isSilent && !signal.aborted) void cancelRead(queryClient, queryKeys.allIssues())
        throw err
      }
    },
    // Placeholder data pass through here as well. The stored list is recognized by reference and
    // let through, so that it doesn't enter the page cache as if it had just been read.
    structuralSharing: (previous, next) =>
      next === persistedIssues.read() ? next : issueInboxPageCache(queryClient).commit(previous, next),
    // The rows of the last visit fill the list until the first page has come.
    placeholderData: (previous) => previous ?? persistedIssues.read(),
  })

/**
 * Reads a page and checks its stamp against the back end's health, reading again if the page comes
 * from an older state. A page without a stamp can't be checked and is returned at once.
 */
async function fetchOwnPage(
  client: ProviderClient,
  queryClient: QueryClient,
  request: PageRequest,
  signal: AbortSignal,
): Promise<IssuePage> {
  const healthQuery = todoReadHealthQuery(client)
  for (let tries = 1; ; tries++) {
    const page = await readCurrent(() => withAbortSignal(client.provider, { signal }).listAllIssues(request))
    const { publication: stamp } = page
    if (!stamp) return page
    let health = queryClient.getQueryData(healthQuery.queryKey)
    // The back end has started anew. Only its health tells that, and nobody may have read it since.
    if (stamp.instanceId !== health?.instanceId) {
      // A stale time of 0 forces a real read even if the cached health still counts as fresh.
      health = await queryClient.fetchQuery({ ...healthQuery, staleTime: 0 })
    }
    // A page may be ahead of the health that is known, but not behind it: generation 3 passes
    // against 2, while 2 against 3 is read again. After the last try the page is returned anyway,
    // and the page cache decides whether it counts.
    const isCurrent = stamp.instanceId === health.instanceId && stamp.generation >= health.generation
    if (isCurrent || tries === mostTries) return dropDeletedIssues(queryClient, page)
  }
}

/**
 * A filter leads to the scoped query even for the person's own issues. Only the plain inbox uses
 * the shared page cache.
 */
export const issueListQuery = (client: ProviderClient, queryClient: QueryClient, options: IssueListOptions = {}) =>
  options.filter || options.scope === 'all'
    ? scopedListQuery(client, queryClient, options)
    : ownListQuery(client, queryClient)

/** The person's issues, or everybody's, page by page and without what the person hides. */
export function useIssueList({ enabled = true, ...options }: IssueListOptions & { enabled?: boolean } = {}) {
  const queryClient = useQueryClient()
  const result = useInfiniteQuery({
    ...issueListQuery(useBackendClient(), queryClient, options),
    enabled: useEnabledWithAccess(enabled),
  })
  // The rows of all loaded pages in one list, undefined until there are data.
  const rows = result.data?.pages.flatMap(({ issues }) => issues)
  return useVisibleResult<PagedList<IssuePage>, typeof result>(result, hiddenFilters.allIssues, rows)
}
