/*
 * Answers paged searches and counts from a complete, sorted collection of rows held in memory. A
 * first page collects the rows and stores them under a new drain id; its cursor carries that id
 * and the position of the last row, so later pages are cut from the same rows. Counting shares the
 * latest collection of an equal query, whichever of the two came first. Both caches are keyed by
 * the connection's discovery key, so a cursor finds nothing under another connection.
 */
import { rejectOnAbort } from '#common/async/cancellation.ts'
import { PromiseCache } from '#common/collections/promise-cache.ts'
import type { ItemProject } from '#common/providers/models/item-parts.ts'
import type { ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import type { ProviderReadFailure } from '#common/providers/reads/read-metadata.ts'
import { defaultSort, type PullRequestSearchCriteria } from '#common/providers/search-criteria.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { digestOf } from '#backend/providers/clients/core/digest.ts'
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import { pullRequestLocalFilter } from '#backend/providers/clients/facade/local-filter.ts'
import {
  parsePullRequestDrainCursor,
  type PullRequestDrainCursor,
} from '#backend/providers/clients/facade/search-cursors.ts'
import type {
  PullRequestPageQuery,
  PullRequestSearchPage,
  SearchCount,
  SearchScope,
} from '#backend/providers/integrations/git-host/hook-types.ts'
import type { AzureAccess } from '../access.ts'
import type { AzureDirectory } from '../directory.ts'
import { fromAzureProviderPullRequests, openPullRequestReaders, toGap } from '../pull-request-lists.ts'
import { resolvePullRequestSearchFacets } from './search-scopes.ts'

const defaultPageSize = 50
const maxPageSize = 100
/** The most rows that are read of one list, which belongs to one project or repository. */
const maxRowsPerList = 1000
/**
 * A stored search lasts 5 minutes between page reads and 30 minutes in total, however often it is
 * read.
 */
const idleLifetimeMs = 300_000
const maxLifetimeMs = 1_800_000
/** How long the result of a search is used for counting the same query. */
const countLifetimeMs = 60_000

type Query = SearchScope<PullRequestSearchCriteria>
type Position = PullRequestDrainCursor['after']

interface CollectedSearch {
  rows: { pr: ProviderPullRequestRecord; position: Position }[]
  projects: ItemProject[]
  truncated: boolean
  failures: ProviderReadFailure[]
}

/**
 * Relationships and states are deduplicated and sorted, so their order doesn't change the key,
 * while the order of `repos` does. A missing sort counts as the default one. Any new criterion
 * that affects the rows must be added here, or different queries would share cached results.
 */
function searchKeyOf({ repos = [], org, criteria = {} }: Query): string {
  const { relationships, states, text, draft, updatedAfter, createdAfter, sort = defaultSort } = criteria
  const distinct = (words: readonly string[] = []) => [...new Set(words)].sort()
  const repositories = repos.map(({ namespace, project, name }) => [namespace, project, name])
  return digestOf([
    repositories,
    org || null,
    distinct(relationships),
    distinct(states),
    text?.trim() || null,
    draft,
    updatedAfter,
    createdAfter,
    sort,
  ])
}

/**
 * Equal times fall back to the identity, which makes the order total; without that, a page
 * boundary between two rows of the same time could skip one. The sign turns both parts around, and
 * anything but an `:asc` sort runs newest first.
 */
function comparePositions({ criteria }: Query) {
  const sign = criteria?.sort?.endsWith(':asc') ? 1 : -1
  return (a: Position, b: Position) =>
    sign * (a.time - b.time || Number(a.identity > b.identity) - Number(a.identity < b.identity))
}

/**
 * Searches pull requests on a server. The server can neither search nor sort them, so all rows are read once, and pages
 * are cut from them.
 */
export class PullRequestSearches {
  readonly #directory: AzureDirectory
  /**
   * Keyed by drain id as well as query, so a newer search of the same query doesn't replace rows
   * that someone is still paging through.
   */
  readonly #searches = new PromiseCache<string, CollectedSearch>({
    accessTTL: idleLifetimeMs,
    createTTL: maxLifetimeMs,
    capacity: 20,
  })
  readonly #latest = new PromiseCache<string, CollectedSearch>({ createTTL: countLifetimeMs, capacity: 20 })

  constructor(directory: AzureDirectory) {
    this.#directory = directory
  }

  async readPage(access: AzureAccess, query: PullRequestPageQuery): Promise<PullRequestSearchPage> {
    const key = searchKeyOf(query)
    const cursor = parsePullRequestDrainCursor(query.cursor, key)
    const { drain = crypto.randomUUID(), page = 1, after } = cursor ?? {}
    const cacheKey = JSON.stringify([access.discoveryKey, key, drain])
    // With a cursor the rows must come from the cache. Collecting anew could shift rows between
    // pages, so an expired entry is an error instead.
    const search = await (cursor ? this.#searches.get(cacheKey) : this.#collect(access, query))
    if (!search) {
      throw new Error(
        'Pull request search results expired or belong to another connection; restart the read without a cursor',
      )
    }
    // Reached only after collecting succeeded, so a failed search leaves nothing in either cache.
    if (!cursor) {
      this.#searches.set(cacheKey, search)
      this.#latest.set(JSON.stringify([access.discoveryKey, key]), search)
    }

    const compare = comparePositions(query)
    // Resumes by position, not by index: only rows that sort strictly after the cursor's last row
    // remain.
    const remaining = after ? search.rows.filter(({ position }) => compare(position, after) > 0) : search.rows
    const rows = remaining.slice(0, clampPageSize(query.pageSize, defaultPageSize, maxPageSize))
    // Undefined on the final page, which then gets no cursor. With 120 rows and pages of 50, the
    // third page takes all 20 that remain and ends the read.
    const last = rows.length < remaining.length ? rows.at(-1) : undefined
    const next: PullRequestDrainCursor | undefined = last && { key, drain, page: page + 1, after: last.position }
    const records = rows.map(({ pr }) => pr)
    const projection = query.summary ? 'search-summary' : 'search'
    return {
      values: await rejectOnAbort(
        fromAzureProviderPullRequests(access, this.#directory, records, search.projects, projection),
        access.signal,
      ),
      hasMore: next !== undefined,
      cursor: next && JSON.stringify(next),
      page,
      truncated: search.truncated,
      totalCount: search.truncated ? undefined : search.rows.length,
      metadata: toGap(search.failures),
    }
  }

  async count(access: AzureAccess, query: Query): Promise<SearchCount> {
    // The collection runs under the cache's signal instead of the caller's, because its result can
    // serve other callers too.
    const { rows, truncated, failures } = await this.#latest.getOrCreate(
      JSON.stringify([access.discoveryKey, searchKeyOf(query)]),
      (_, signal) => this.#collect({ ...access, signal }, query),
      { cancellation: access.signal },
    )
    // Failures also mark a search as truncated, so they are checked first; otherwise a failed read
    // would be reported as exceeding the row limit.
    if (failures[0]) throw new Error(failures[0].message)
    return truncated ? { providerLimit: maxRowsPerList, exceedsProviderLimit: true } : { count: rows.length }
  }

  clear(): void {
    this.#searches.clear()
    this.#latest.clear()
  }

  async #collect(access: AzureAccess, query: Query): Promise<CollectedSearch> {
    const { repos = [], org, criteria = {} } = query
    const { facets, projects } = await resolvePullRequestSearchFacets(access, this.#directory, repos, org)
    const options = { state: criteria.states, relationships: criteria.relationships ?? [], pageSize: maxPageSize }
    const { readers, failures } = await openPullRequestReaders(access, this.#directory, facets, options)
    // Each list is given 1000 / 100 = 10 pages, so the row limit holds for each list and not for
    // the whole search.
    const reads = await mapWithConcurrency(readers, providerConcurrency, (reader) =>
      // With a single list, its failure is the search's, and keeps its type.
      drainPages(
        (cursor) => reader.readPage(cursor),
        maxRowsPerList / maxPageSize,
        readers.length > 1 ? reader.scope : undefined,
      ),
    )

    const timeOf = (pr: ProviderPullRequestRecord) =>
      (criteria.sort?.startsWith('created') ? pr.createdDate : pr.updatedDate).getTime()
    const matching = reads.flatMap(({ values }) => values).filter(pullRequestLocalFilter(criteria))
    // Numbers count through a collection. A pull request comes twice when a new one pushes it onto the next page.
    const byIdentity = new Map(
      matching.map((pr) => [`${pr.repository.owner.login}/${String(pr.number).padStart(10, '0')}`, pr]),
    )
    const compare = comparePositions(query)
    // Resolving the projects can leave gaps just as reading the lists can, so its metadata joins
    // theirs, and either kind makes the total unknown.
    const gaps = [projects, ...reads].map(({ metadata }) => metadata)
    return {
      rows: [...byIdentity]
        .map(([identity, pr]) => ({ pr, position: { time: timeOf(pr), identity } }))
        .sort((a, b) => compare(a.position, b.position)),
      projects: projects.values,
      truncated: failures.length > 0 || projects.metadata !== undefined || reads.some(({ truncated }) => truncated),
      failures: [...failures, ...gaps.flatMap((gap) => gap?.failures ?? [])],
    }
  }
}
