/*
 * Answers one page of a pull request search by reading a page of every facet that is still open
 * and merging the matches by update time. The cursor holds the whole position: an offset for each
 * facet, the failed facets and those to be retried. A call parses it, reads the facets
 * concurrently, sorts out failures, takes as many matches as are certain to be in order, and
 * writes the offsets from which the next call goes on.
 */
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency, throwIfAllFailed } from '#common/collections/map-settled.ts'
import type { ProviderReference } from '#common/providers/models/item-parts.ts'
import type { ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import type { CollectionScope, ProviderReadFailure } from '#common/providers/reads/read-metadata.ts'
import type { PullRequestSearchPage } from '#backend/providers/integrations/git-host/hook-types.ts'
import { fromProviderPullRequest } from '#backend/providers/integrations/git-host/pull-request-mapper.ts'
import { isTransientProviderFailure } from '#backend/providers/clients/core/classify-failure.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { readFailureEntry } from '#backend/providers/clients/core/read-failure.ts'
import { repositoryKey } from '../provider/connection.ts'
import { type FacetPage, readDataCenterPullRequestFacetPage } from './facet-page.ts'
import type { DataCenter } from './listing.ts'
import { parseDataCenterSearchCursor, type SearchPosition, writeDataCenterSearchCursor } from './search-cursor.ts'
import {
  type DataCenterSearch,
  dataCenterSearchKey,
  type Facet,
  resolveDataCenterPullRequestSearch,
} from './search-query.ts'

const defaultPageSize = 50
const maxPageSize = 100

export interface DataCenterPageSearch extends DataCenterSearch {
  provider: ProviderReference
  projection: 'search' | 'search-summary'
  cursor?: string
  pageSize?: number
}

/**
 * A facet without a repository, which reads the dashboard, gets a scope with the provider alone.
 */
const scopeOf = (facet: Facet | undefined): CollectionScope => ({
  providerId: 'bitbucket-server',
  repositoryId: facet?.repo && repositoryKey(facet.repo),
})

/**
 * Searches pull requests across repositories. Data Center has no such search, so this reads each facet from its own
 * offset, and merges them in order.
 */
export async function searchBitbucketServerPullRequestsPage(
  server: DataCenter,
  query: DataCenterPageSearch,
): Promise<PullRequestSearchPage> {
  const search = resolveDataCenterPullRequestSearch(query)
  const key = dataCenterSearchKey(server, search)
  const position = parseDataCenterSearchCursor(query.cursor, key, search.facets.length)
  const pageSize = clampPageSize(query.pageSize, defaultPageSize, maxPageSize)

  // Keeps each facet's index, since closed facets leave the list shorter: the starts [40, null, 0]
  // give the facets 0 and 2.
  const open = search.facets.flatMap((facet, index) => {
    const start = position.starts[index]
    return typeof start === 'number' ? [{ facet, index, start }] : []
  })
  const outcomes = await mapSettledWithConcurrency(open, providerConcurrency, ({ facet, start }) =>
    readDataCenterPullRequestFacetPage(server, search, facet, {
      start,
      // The dashboard can't search by text, so most of its rows will be dropped.
      limit: !facet.repo && search.text ? maxPageSize : pageSize,
      withoutProperties: query.projection === 'search-summary',
    }),
  )
  // Comes before the outcomes are examined, or the reads that a cancellation broke off would be
  // recorded as failed facets.
  throwIfCancelled(server.signal)
  throwIfAllFailed(outcomes)

  // A copy, because the loop below still asks the old position which facets were already being
  // retried.
  const next: SearchPosition = { ...structuredClone(position), page: position.page + 1, retrying: [] }
  const failures = position.failed.map(({ facet, kind }): ProviderReadFailure => ({
    scope: scopeOf(search.facets[facet]),
    kind,
    message: 'A part of this search failed on an earlier page',
  }))
  const pages = new Map<number, FacetPage>()
  for (const [place, { facet, index }] of open.entries()) {
    const outcome = outcomes[place]
    // After a first transient failure, the facet keeps its offset and is read again for the next
    // page. A second failure in a row, or one that isn't transient, closes it for the rest of the
    // search.
    if (outcome?.status === 'fulfilled') pages.set(index, outcome.value)
    else if (isTransientProviderFailure(outcome?.reason) && !position.retrying.includes(index))
      next.retrying.push(index)
    else {
      const failure = readFailureEntry(scopeOf(facet), outcome?.reason)
      failures.push(failure)
      next.failed.push({ facet: index, kind: failure.kind })
      // The cursor's parser accepts a failed facet only if its start is null.
      next.starts[index] = null
    }
  }

  const records = takeInOrder([...pages.values()], pageSize, search.sort.endsWith(':asc') ? 1 : -1)
  // Must follow `takeInOrder`, which removes what it takes from the pages. If a page had matches
  // at 0, 3 and 7 and two were taken, the facet resumes at 7; with none left, it goes on at the
  // page's next offset.
  for (const [index, page] of pages) {
    next.starts[index] = page.matches[0]?.offset ?? page.next
    next.truncated ||= page.stalled
  }

  const { provider, projection, currentUser: currentAccount } = query
  const hasMore = next.starts.some((start) => start !== null)
  const truncated = next.truncated || failures.length > 0
  return {
    values: records.map((record) => fromProviderPullRequest(record, provider, { projection, currentAccount })),
    hasMore,
    cursor: hasMore ? writeDataCenterSearchCursor(key, next) : undefined,
    page: position.page,
    truncated,
    ...(failures.length > 0 && { metadata: { completeness: 'partial', failures } }),
  }
}

/** Takes matches from the beginning of the pages, for as long as no unread one could come before them. */
function takeInOrder(pages: readonly FacetPage[], pageSize: number, sign: 1 | -1): ProviderPullRequestRecord[] {
  const rankOf = (record: ProviderPullRequestRecord) => sign * record.updatedDate.getTime()
  // The rank of the earliest row that a page could still give. Without a match, an ended list
  // gives Infinity and blocks nothing, while an unfinished one is bounded by its last row's time.
  // Newest first, a match of time 900 waits if another page has no match left and ended at 950, as
  // its unread rows may be newer.
  const frontOf = ({ matches: [match], next, lastTime }: FacetPage) =>
    match ? rankOf(match.record) : next === null ? Infinity : lastTime === undefined ? -Infinity : sign * lastTime

  const taken: ProviderPullRequestRecord[] = []
  while (taken.length < pageSize) {
    // If the page in front has no match left, nothing is taken and the loop ends, even with fewer
    // rows than `pageSize`.
    const match = pages.reduce((best, page) => (frontOf(page) < frontOf(best) ? page : best)).matches.shift()
    if (!match) break
    taken.push(match.record)
  }
  // A page with gaps can't be resumed in its middle.
  for (const page of pages) if (page.hasGaps) taken.push(...page.matches.splice(0).map(({ record }) => record))
  // Rows from pages with gaps were appended out of order, hence the sort. They can also make the
  // result longer than `pageSize`.
  return taken.sort((a, b) => rankOf(a) - rankOf(b))
}
