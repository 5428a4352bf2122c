/*
 * Turns searches and counts at the providers into query options and hooks for TanStack Query. A
 * search runs under an id of its own and under the query's abort signal, so a dropped query both
 * aborts its request and asks the back end to cancel the work. The infinite queries fetch their
 * pages through these cancellable searches. The two counting hooks share one that waits until the
 * scopes have stopped changing, and hands out counts only for the scopes that were asked about
 * last.
 */
import {
  CancelledError,
  infiniteQueryOptions,
  queryOptions,
  useQuery,
  type QueryClient,
  type QueryKey,
} from '@tanstack/react-query'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type {
  CountAnswer,
  IssueSearchPage,
  PullRequestSearchPage,
  SearchOutcome,
} from '#common/providers/read-answers.ts'
import type { IssueCriteria, PullRequestCriteria, SearchOptions } from '#common/providers/read-requests.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { useDebouncedValue } from '#ui/foundation/helpers/use-debounced-value.ts'
import { dropDeletedIssues } from '#ui/providers/data/issues/deleted-issues.ts'
import { firstPageRequest, nextPageRequest } from '#ui/providers/data/lists/paged-list.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import { staleTimes } from '#ui/work/hosts/stale-times.ts'
import {
  issueCriteriaKey,
  issueSearchKeyParts,
  type IssueCountScope,
  type IssueSearchRequest,
} from '../criteria/issue-criteria.ts'
import {
  countScopesKey,
  pullRequestSearchIdentity,
  type PullRequestCountScope,
  type PullRequestSearchRequest,
} from '../criteria/pull-request-criteria.ts'

type ProviderClient = Pick<BackendClient, 'provider'>

/** What a provider can search issues by; null when it has no such search. */
export const issueCapabilitiesQuery = ({ provider }: ProviderClient, providerId: ProviderId) =>
  queryOptions({
    queryKey: [...queryKeys.issueSearchCapabilitiesRoot(), providerId],
    queryFn: ({ signal }) => withAbortSignal(provider, { signal }).issueSearchCapabilities({ providerId }),
    staleTime: staleTimes.providers,
  })

export const pullRequestCapabilitiesQuery = ({ provider }: ProviderClient, providerId: ProviderId) =>
  queryOptions({
    queryKey: queryKeys.pullRequestSearchCapabilities(providerId),
    queryFn: ({ signal }) => withAbortSignal(provider, { signal }).pullRequestSearchCapabilities({ providerId }),
    staleTime: staleTimes.providers,
  })

/** Whoever types on has no use for the earlier search, and the host is spared the rest of it. */
async function searchCancellable<Answer extends SearchOutcome>(
  search: (readId: string) => Promise<Answer>,
  cancelSearch: (readId: string) => Promise<void>,
  signal: AbortSignal,
): Promise<Answer> {
  // An aborted signal fires no second abort event. Without this check the listener below would
  // never run, and a search that nobody wants would go out uncancelled.
  signal.throwIfAborted()
  const readId = crypto.randomUUID()
  const cancel = () =>
    void cancelSearch(readId).catch((err: unknown) => {
      // The cancel call is sent without waiting for it, so a failure could reach nobody. An abort
      // is expected here and ignored; anything else is only logged, and the search itself is not
      // affected.
      if (err instanceof Error && err.name === 'AbortError') return
      pageLog('providers', 'cancel search', { err }, 'warn')
    })
  signal.addEventListener('abort', cancel, { once: true })
  try {
    const answer = await search(readId)
    // A cancelled answer is no result. Returned as one, it would be cached like a finished search,
    // so it is thrown as a silent cancellation.
    if (answer.cancelled) throw new CancelledError({ silent: true })
    return answer
  } finally {
    // Once the search has settled there is nothing left to cancel, so a later abort of the same
    // signal must not send a cancel call for this id.
    signal.removeEventListener('abort', cancel)
  }
}

/**
 * The search is bound to the signal, but the cancel call goes to the plain provider client: it is
 * sent just when that signal has already aborted.
 */
export const searchIssuesCancellable = (
  { provider }: ProviderClient,
  options: SearchOptions<IssueCriteria>,
  signal: AbortSignal,
): Promise<IssueSearchPage> =>
  searchCancellable(
    (readId) => withAbortSignal(provider, { signal }).searchIssues({ ...options, readId }),
    (readId) => provider.cancelIssueSearch(readId),
    signal,
  )

export const searchPullRequestsCancellable = (
  { provider }: ProviderClient,
  options: SearchOptions<PullRequestCriteria>,
  signal: AbortSignal,
): Promise<PullRequestSearchPage> =>
  searchCancellable(
    (readId) => withAbortSignal(provider, { signal }).searchPullRequests({ ...options, readId }),
    (readId) => provider.cancelPullRequestSearch(readId),
    signal,
  )

/** The hosts that a search of issues reads. What is written on another one doesn't concern it. */
const hostsOf = ({ repos = [] }: Pick<IssueSearchRequest, 'repos'>) => {
  const installations = repos.flatMap(({ installation }) => installation ?? [])
  if (installations.length === 0) return {}
  return { issueHosts: [...new Set(installations.flatMap((url) => [url, URL.parse(url)?.host ?? url]))] }
}

/**
 * The provider's root key takes the place of the first key part, so the searches of one provider
 * lie under one prefix.
 */
export const issueSearchQuery = (client: ProviderClient, queryClient: QueryClient, request: IssueSearchRequest) =>
  infiniteQueryOptions({
    queryKey: [...queryKeys.issueSearchProvider(request.providerId), ...issueSearchKeyParts(request).slice(1)],
    // Deleted issues are taken out of each page before it is cached, since a host's search may
    // still return them.
    queryFn: async ({ pageParam, signal }) =>
      dropDeletedIssues(queryClient, await searchIssuesCancellable(client, { request, ...pageParam }, signal)),
    initialPageParam: firstPageRequest,
    getNextPageParam: (page) => nextPageRequest(page),
    staleTime: staleTimes.issues,
    meta: hostsOf(request),
  })

export const pullRequestSearchQuery = (client: ProviderClient, request: PullRequestSearchRequest) =>
  infiniteQueryOptions({
    queryKey: [...queryKeys.pullRequestsRoot(), 'search', pullRequestSearchIdentity(request)],
    queryFn: ({ pageParam, signal }) => searchPullRequestsCancellable(client, { request, ...pageParam }, signal),
    initialPageParam: firstPageRequest,
    getNextPageParam: (page) => nextPageRequest(page),
    staleTime: staleTimes.pullRequests,
  })

/** Whoever tries filters out, or types, would otherwise have every step counted. */
const countPauseMs = 350

const noCounts: ReadonlyMap<string, number> = new Map()

interface CountQuery<Scope> {
  /**
   * Gets the key of the settled scopes, which may lag behind the current one.
   */
  queryKey: (scopeSetKey: string) => QueryKey
  read: (scopes: Scope[], signal: AbortSignal) => Promise<CountAnswer>
  scopes: readonly Scope[]
  /** Names the scopes, alike for those that count the same. */
  key: string
  enabled: boolean
}

/**
 * Counts the items of each scope, by its key. While the scopes still change, nothing is counted and nothing is known.
 */
function useScopeCounts<Scope>({ queryKey, read, scopes, key, enabled }: CountQuery<Scope>) {
  // Key and scopes are delayed together, so that what is asked always matches the key it is cached
  // under.
  const counted = useDebouncedValue({ key, scopes }, countPauseMs, key)
  // When the key changes from A to B, the counted key stays A during the pause. Until it becomes
  // B, the counts are empty, the query is disabled and, if counting is enabled, isCounting is
  // true.
  const settled = counted.key === key
  const { data, isFetching } = useQuery({
    queryKey: queryKey(counted.key),
    queryFn: ({ signal }) => read([...counted.scopes], signal),
    enabled: useEnabledWithAccess(enabled && settled && counted.scopes.length > 0),
    staleTime: staleTimes.issues,
  })
  // While unsettled, the data still belongs to the earlier scopes and is withheld. A scope whose
  // count is undefined is left out of the map, so a missing entry means unknown, not zero.
  const known = settled ? data?.counts : undefined
  return {
    counts: known
      ? new Map(known.flatMap(({ key: name, count }) => (count === undefined ? [] : [[name, count] as const])))
      : noCounts,
    settled,
    isCounting: enabled && (!settled || isFetching),
  }
}

/**
 * The scope set key is a JSON text in the order of the scopes, so the same scopes in another order
 * are counted anew. The text of the criteria is put into it beside the criteria key.
 */
export function useIssueCounts(providerId: ProviderId, scopes: readonly IssueCountScope[], enabled: boolean) {
  const { provider } = useBackendClient()
  return useScopeCounts({
    queryKey: (scopeSetKey) => [...queryKeys.issueCountsProvider(providerId), scopeSetKey],
    read: (asked, signal) => withAbortSignal(provider, { signal }).countIssues({ providerId, scopes: asked }),
    scopes,
    key: JSON.stringify(
      scopes.map(({ key, repos, org, criteria }) => [key, repos, org, issueCriteriaKey(criteria), criteria.text]),
    ),
    enabled,
  })
}

export function usePullRequestCounts(
  providerId: ProviderId,
  scopes: readonly PullRequestCountScope[],
  enabled: boolean,
) {
  const { provider } = useBackendClient()
  return useScopeCounts({
    queryKey: (scopeSetKey) => queryKeys.prCounts(providerId, scopeSetKey),
    read: (asked, signal) => withAbortSignal(provider, { signal }).countPullRequests({ providerId, scopes: asked }),
    scopes,
    key: countScopesKey(scopes),
    enabled,
  })
}
