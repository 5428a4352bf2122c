/**
 * Runs several searches in one request, and reads their results as one list: sorted, each row once, and beyond GitHub's
 * limit of results.
 */
import { ChunkIterator } from '#common/collections/iterators.ts'
import { parseJson, recordOf } from '#common/json/read.ts'
import type { ProviderReadMetadata, ProviderReadOmission } from '#common/providers/reads/read-metadata.ts'
import type { IssueSort } from '#common/providers/search-criteria.ts'
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'
import type { GitHubRequests } from '../app/requesters.ts'
import { lookUpAll, unlessCutShort } from '../host/read.ts'
import type { ActorNode, PageInfo } from '../model/nodes.ts'
import { accountFields, pageInfoFields, type Selection } from '../model/selections.ts'
import { applySlide, parseSlidesFromCursor, searchKeyOf, type AliasPosition } from './search-cursor.ts'

/** The most results that GitHub serves for one search. */
export const searchResultLimit = 1000
/** How many searches one request holds. GitHub gives up on a request after ten seconds. */
const mostSearchesPerRequest = 20

export interface SearchedNode {
  id: string
  createdAt: string
  updatedAt: string
  comments?: { totalCount: number }
  reactions?: { totalCount: number }
}

interface AliasedQuery {
  alias: string
  query: string
}

export interface AliasedSearch {
  operation: string
  type: 'Issue' | 'PullRequest'
  fields: Selection
  /** The qualifiers of repositories or owners. An item must lie in one of them. */
  scopes: readonly string[]
  /** The queries, each of which ends with the qualifier of `sort`. */
  queries: readonly AliasedQuery[]
  sort: IssueSort
  cursor: string | undefined
  /** The size of a page of each query. */
  pageSize: number | undefined
  /** How many rows one request reads for all queries together. GitHub gives up on a request after ten seconds. */
  mostRows: number
}

export interface AliasedSearchPage<Item> {
  values: Item[]
  hasMore: boolean
  cursor?: string
  page: number
  truncated: boolean
  /** The number of matches of the query that has the most; on the first page only. */
  totalCount?: number
  providerLimit?: number
  metadata?: ProviderReadMetadata
}

interface SearchResult<Node> {
  issueCount: number
  pageInfo: PageInfo
  edges: ({ cursor: string; node: Node | null } | null)[] | null
}

/** Ranks rows for a sort. The row that comes first has the smallest rank. */
function rankingBy(sort: IssueSort): (node: SearchedNode) => number {
  const [field, direction] = sort.split(':')
  return (node) => {
    const count = field === 'comments' ? node.comments : field === 'reactions' ? node.reactions : undefined
    const value = count?.totalCount ?? Date.parse(field === 'created' ? node.createdAt : node.updatedAt)
    return direction === 'asc' ? value : -value
  }
}

/**
 * The qualifier that continues a search behind a row. Undefined for a sort that isn't by date, because only a date can
 * be a bound.
 */
function slideBeyond(node: SearchedNode | undefined, sort: IssueSort): string | undefined {
  const [field, direction] = sort.split(':')
  if (!node || (field !== 'created' && field !== 'updated')) return undefined
  return `${field}:${direction === 'asc' ? '>=' : '<='}${field === 'created' ? node.createdAt : node.updatedAt}`
}

/**
 * Makes an item of a row. `aliases` name the queries that have found it, each followed by its scope's position where
 * scopes are searched separately.
 */
type MapRow<Node, Item> = (node: Node, viewer: ActorNode, aliases: readonly string[]) => Item

const keyOf = (queries: readonly AliasedQuery[]) => searchKeyOf(queries.map(({ query }) => query))

/**
 * Searches with several queries. A GitHub with the newer search finds nothing in several scopes at once, because an
 * item would have to lie in all of them; there each scope is searched separately.
 */
export async function searchByAlias<Node extends SearchedNode, Item>(
  github: GitHubRequests,
  search: AliasedSearch,
  map: MapRow<Node, Item>,
): Promise<AliasedSearchPage<Item>> {
  const { scopes, queries, cursor } = search
  const together = queries.map(({ alias, query }) => ({ alias, query: [...scopes, query].join(' ') }))
  const read = (asked: readonly AliasedQuery[]) => searchTogether(github, { ...search, queries: asked }, map)
  if (scopes.length < 2) return read(together)
  const apart = scopes.flatMap((scope, n) =>
    queries.map(({ alias, query }) => ({ alias: `${alias}_${n}`, query: `${scope} ${query}` })),
  )
  if (cursor && recordOf(parseJson(cursor))?.key === keyOf(apart)) return read(apart)
  const page = await read(together)
  return page.totalCount === 0 ? read(apart) : page
}

async function searchTogether<Node extends SearchedNode, Item>(
  github: GitHubRequests,
  search: Omit<AliasedSearch, 'scopes'>,
  map: MapRow<Node, Item>,
): Promise<AliasedSearchPage<Item>> {
  const { sort } = search
  const rankOf = rankingBy(sort)
  const key = keyOf(search.queries)
  const cursor = parseSlidesFromCursor(
    search.cursor,
    key,
    search.type === 'Issue' ? 'Issue search' : 'Pull request search',
  )
  const page = cursor?.page ?? 1
  const open = search.queries.flatMap(({ alias, query }) => {
    const position = cursor ? cursor.aliases[alias] : { read: 0 }
    return position ? { alias, query, position } : []
  })
  if (open.length === 0) return { values: [], hasMore: false, page, truncated: false }

  const { viewer, results } = await requestSearches<Node>(github, search, open)
  if (!viewer) throw new Error('GitHub did not tell who is searching')
  const lanes = open.map(({ alias, position }, i) => {
    const result = results[i]
    if (!result) throw new Error(`GitHub returned no data for the search '${alias}'`)
    const edges = result.edges?.filter((edge) => edge !== null) ?? []
    const last = edges.findLast(({ node }) => node?.id)?.node ?? undefined
    const next = positionAfter(position, result, edges.length, slideBeyond(last, sort))
    return { alias, position, result, edges, last, next }
  })

  // A row beyond the end of a lane that goes on must wait: that lane's next page may hold rows that come before it.
  const frontier = Math.min(
    ...lanes.map(({ next, last }) => (typeof next === 'object' && last ? rankOf(last) : Infinity)),
  )
  const aliases: Record<string, AliasPosition> = {}
  const omissions: ProviderReadOmission[] = []
  const found = new Map<string, { node: Node; foundBy: string[] }>()
  let unreadable = 0
  for (const { alias, position, result, edges, last, next } of lanes) {
    // GitHub's index can lag behind a row's own times, so a lane isn't strictly in order. The one at the frontier is
    // taken whole, or a row that is out of place could hold it up for ever.
    const isAtFrontier = !last || rankOf(last) <= frontier
    const end = isAtFrontier
      ? edges.length
      : edges.findLastIndex(({ node }) => node?.id && rankOf(node) <= frontier) + 1
    for (const { node } of edges.slice(0, end)) {
      if (node?.id) found.getOrInsertComputed(node.id, () => ({ node, foundBy: [] })).foundBy.push(alias)
      else unreadable++
    }
    if (end < edges.length) {
      aliases[alias] = { ...position, after: edges[end - 1]?.cursor ?? position.after, read: position.read + end }
    } else if (typeof next === 'object') aliases[alias] = next
    else if (next === 'stalled') omissions.push({ kind: 'pagination-incomplete' })
    else if (next === 'limited') {
      const limit = position.read + edges.length
      omissions.push({ kind: 'provider-limit', limit, totalCount: result.issueCount, recovery: 'none', sort })
    }
  }

  const delivered = new Set(cursor?.seen)
  const rows = Array.from(found.values(), (row) => ({ ...row, rank: rankOf(row.node) })).sort((a, b) => a.rank - b.rank)
  const atFrontier = rows.filter(({ rank }) => rank >= frontier).map(({ node }) => node.id)
  const hasLeftTie = rows.some(({ rank }) => rank < frontier)
  const seen = [...new Set([...(hasLeftTie ? [] : delivered), ...atFrontier])].slice(-searchResultLimit)
  const hasMore = Object.keys(aliases).length > 0
  return {
    values: rows.filter(({ node }) => !delivered.has(node.id)).map(({ node, foundBy }) => map(node, viewer, foundBy)),
    hasMore,
    ...(hasMore && { cursor: JSON.stringify({ key, page: page + 1, aliases, seen }) }),
    page,
    truncated: omissions.length > 0 || unreadable > 0,
    ...(!cursor && { totalCount: Math.max(...lanes.map(({ result }) => result.issueCount)) }),
    providerLimit: omissions.find(({ kind }) => kind === 'provider-limit')?.limit ?? searchResultLimit,
    metadata: describeGaps(omissions, unreadable),
  }
}

/** Where a query continues once its whole page is used, or why it ends. */
function positionAfter(
  position: AliasPosition,
  { pageInfo, issueCount }: SearchResult<unknown>,
  length: number,
  slide: string | undefined,
): AliasPosition | 'done' | 'stalled' | 'limited' {
  const read = position.read + length
  if (pageInfo.hasNextPage) {
    const after = pageInfo.endCursor
    return after && after !== position.after ? { ...position, after, read } : 'stalled'
  }
  if (read >= issueCount) return 'done'
  return slide && slide !== position.slide ? { slide, read: 0 } : 'limited'
}

function describeGaps(omissions: ProviderReadOmission[], unreadable: number): ProviderReadMetadata | undefined {
  if (omissions.length === 0 && unreadable === 0) return undefined
  const message = 'GitHub did not hand over some results; their organization may require single sign-on for this token'
  const skippedItems = { keys: [], total: unreadable, complete: false }
  return {
    completeness: 'partial',
    ...(omissions.length > 0 && { omissions }),
    ...(unreadable > 0 && { failures: [{ kind: 'provider', message, skippedItems }] }),
  }
}

async function requestSearches<Node>(
  github: GitHubRequests,
  { operation, type, fields, pageSize, mostRows }: Omit<AliasedSearch, 'scopes'>,
  open: readonly { alias: string; query: string; position: AliasPosition }[],
) {
  const first = Math.min(clampPageSize(pageSize, 100, 100), Math.ceil(mostRows / open.length))
  const parts = Array.from(new ChunkIterator(open, mostSearchesPerRequest), async (part) => {
    const searches = part.map(({ alias, query, position }) => ({
      variables: {
        [alias]: ['String!', applySlide(query, position.slide)],
        [`${alias}After`]: ['String', position.after],
      } as const,
      steps: [`${alias}: search(query: $${alias}, type: ISSUE, first: ${first}, after: $${alias}After)`],
      fields: () => `issueCount ${pageInfoFields} edges { cursor node { ...fields } }`,
    }))
    const asked = lookUpAll<[ActorNode, ...SearchResult<Node>[]]>(
      operation,
      [{ steps: ['viewer'], fields: () => accountFields }, ...searches],
      { what: 'search', fragment: (abilities) => `fragment fields on ${type} { ${fields(abilities)} }` },
    )
    const [viewer, ...results] = await github.ask(asked)
    return {
      viewer: github.valueOf(viewer),
      results: results.map((found) => github.valueOf(unlessCutShort(found))),
    }
  })
  const read = await Promise.all(parts)
  return { viewer: read[0]?.viewer, results: read.flatMap(({ results }) => results) }
}
