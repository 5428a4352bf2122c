/*
 * Searches every given provider for a text and merges what they find, in the order of the
 * providers. Capabilities are read first, since they decide whether a request can be built; only
 * then is the provider's search enabled. A provider without a usable answer falls back to its
 * baseline rows, filtered and ranked by the text. Capabilities, searches and found rows are
 * matched to providers by index, so all of them must be mapped from the same array.
 */
import { useQueries, useQueryClient } from '@tanstack/react-query'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { IssueSearchPage, PullRequestSearchPage } from '#common/providers/read-answers.ts'
import type { PullRequestVisibility } from '#common/providers/read-requests.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { dropDeletedIssues } from '#ui/providers/data/issues/deleted-issues.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import { useHiddenScope } from '#ui/providers/data/visibility/hidden-scope.ts'
import type { ExplorerCandidate } from '../candidate.ts'
import type { NamedRepository } from '../scope/repository-key.ts'
import { ofProvider, toExplorerRead, withoutRepeatedItems, type ExplorerRead } from './explorer-read.ts'
import { filterRows, rankRows } from './filter-rows.ts'
import type { ProviderRead } from './health.ts'
import {
  issueCapabilitiesQuery,
  issueSearchQuery,
  pullRequestCapabilitiesQuery,
  pullRequestSearchQuery,
  searchIssuesCancellable,
  searchPullRequestsCancellable,
} from './search-queries.ts'
import { buildIssueTextSearch, buildTextSearchRequest, type OpenOrClosed } from './text-search.ts'

interface TextSearchInput {
  kind: 'issue' | 'pr'
  text: string
  providers: readonly ProviderSummary[]
  /** Whether open or closed pull requests are searched for. */
  state: OpenOrClosed
  visibility: PullRequestVisibility
  reposOf: (provider: ProviderSummary) => readonly NamedRepository[]
  /**
   * Refuses the search for a provider that has none of the chosen repositories, where an empty
   * list would otherwise mean everywhere.
   */
  requireRepoScope: boolean
  /** What is listed without a search. */
  baseline: ExplorerRead
  enabled: boolean
}

interface FoundByText {
  candidates: ExplorerCandidate[]
  /**
   * Tells how the provider's read went: its own search if that has data, else the baseline.
   */
  readOf: (providerId: ProviderId) => ProviderRead
  /** The providers that have found more than is shown. */
  withMore: ProviderId[]
  isSearching: boolean
  readAgain: () => void
}

/** Asks every provider that can search, and looks through the listed items of the others. */
export function useTextSearch(input: TextSearchInput): FoundByText {
  const { kind, text, providers, state, visibility, reposOf, requireRepoScope, baseline } = input
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const enabled = useEnabledWithAccess(input.enabled)
  const { known, matcher } = useHiddenScope()
  // Hooks can't be called conditionally, so the capabilities of both kinds are set up and only
  // those of the wanted kind are enabled.
  const issueCapabilities = useQueries({
    queries: providers.map(({ id }) => ({
      ...issueCapabilitiesQuery(client, id),
      enabled: enabled && kind === 'issue',
    })),
  })
  const pullRequestCapabilities = useQueries({
    queries: providers.map(({ id }) => ({
      ...pullRequestCapabilitiesQuery(client, id),
      enabled: enabled && kind === 'pr',
    })),
  })
  const searches = useQueries({
    queries: providers.map((provider, index) => {
      const search = { text, providerId: provider.id, visibility, repos: reposOf(provider), requireRepoScope }
      const [ofIssues, ofPullRequests] = [issueCapabilities[index]?.data, pullRequestCapabilities[index]?.data]
      if (kind === 'issue') {
        const attempt = ofIssues ? buildIssueTextSearch({ ...search, capabilities: ofIssues }) : undefined
        // Undefined both while the capabilities are still being read and when the provider can't
        // express the search. Either way the query below stays disabled.
        const request = attempt && 'request' in attempt ? attempt.request : undefined
        // Without a request, empty criteria still yield a query key. The query function is not run
        // then, which is why it may rely on the request being there.
        const query = issueSearchQuery(client, queryClient, request ?? { providerId: provider.id, criteria: {} })
        // An infinite query caches a list of pages, this one a single page. The extra key part
        // keeps the two shapes from sharing one cache entry.
        return {
          queryKey: [...query.queryKey, 'first page'],
          queryFn: async ({ signal }: { signal: AbortSignal }): Promise<IssueSearchPage | PullRequestSearchPage> =>
            dropDeletedIssues(queryClient, await searchIssuesCancellable(client, { request: request! }, signal)),
          enabled: enabled && request !== undefined,
          retry: false,
        }
      }
      const attempt = ofPullRequests
        ? buildTextSearchRequest({ ...search, state, capabilities: ofPullRequests })
        : undefined
      const request = attempt && 'request' in attempt ? attempt.request : undefined
      const query = pullRequestSearchQuery(client, request ?? { providerId: provider.id, criteria: {} })
      return {
        queryKey: [...query.queryKey, 'first page'],
        queryFn: ({ signal }: { signal: AbortSignal }): Promise<IssueSearchPage | PullRequestSearchPage> =>
          searchPullRequestsCancellable(client, { request: request! }, signal),
        enabled: enabled && request !== undefined,
        retry: false,
      }
    }),
  })

  // Applied to searched rows only; baseline rows are passed on as they were listed.
  const isHidden = ({ preview }: ExplorerCandidate) =>
    preview.type === 'issue' ? matcher.hidesIssue(preview.item) : matcher.hidesPullRequest(preview.item)
  // An answer without rows counts if the fetch succeeded: nothing was found, and the baseline
  // isn't consulted. With no rows and a failed fetch, with a refused search, or before the hidden
  // scope is known, the baseline rows step in.
  const found = providers.map(({ id }, index) => {
    const search = searches[index]
    const rows = search?.data && !search.data.refused ? toExplorerRead(search).candidates : undefined
    // A host that is down still has the rows that it gave before.
    const isAnswer = known && rows && (rows.length > 0 || !search?.data?.fetchFailed)
    return isAnswer
      ? rows.filter((candidate) => !isHidden(candidate))
      : rankRows(filterRows(baseline.candidates.filter(ofProvider(id)), text), text)
  })
  return {
    candidates: withoutRepeatedItems(found.flat()),
    readOf(providerId) {
      // An unknown provider gives the index -1 and so no search, which leads to the baseline.
      const search = searches[providers.findIndex(({ id }) => id === providerId)]
      // Data from an earlier read stays when a refetch fails, and then the search doesn't count as
      // rejected.
      if (search?.data) return { pages: [search.data], rejected: false }
      return { pages: baseline.pages, rejected: search?.isError === true || baseline.isFailed }
    },
    withMore: providers.flatMap(({ id }, index) => (searches[index]?.data?.hasMore ? id : [])),
    isSearching: searches.some(({ isFetching }) => isFetching),
    // A refetch would run even a disabled query, whose request may be undefined, so only enabled
    // ones are asked again.
    readAgain: () => searches.forEach((search) => search.isEnabled && void search.refetch()),
  }
}
