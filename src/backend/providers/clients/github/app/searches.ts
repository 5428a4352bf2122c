/*
 * Turns search criteria into GitHub search queries and answers pages of mapped items or plain
 * counts. The issue searches share one helper that joins qualifiers into query text, while pull
 * requests get a mapper of their own that also adds what only the search can know. Page searches
 * send their queries under aliases through `searchByAlias`, with the scopes beside the query text.
 * Counts put the scope into the text themselves and go out together in one request. Each operation
 * takes the requests of the current call, so no state outlives it.
 */
import type { ItemAccount, ReadProjection } from '#common/providers/models/item-parts.ts'
import {
  defaultSort,
  type IssueSearchCriteria,
  type IssueSort,
  type IssueStateFilter,
  type PullRequestSearchCriteria,
} from '#common/providers/search-criteria.ts'
import { lookUpAll } from '../host/read.ts'
import {
  toGitHubIssueModel,
  toGitHubPullRequestModel,
  toIssueAccount,
  toPullRequestAccount,
} from '../model/item-models.ts'
import type { IssueNode, PullRequestNode } from '../model/nodes.ts'
import { issueFields, pullRequestFieldGroups, pullRequestFields } from '../model/selections.ts'
import { searchByAlias } from '../search/aliased-search.ts'
import {
  buildIssueSearchQualifiers,
  buildPullRequestSearchVariants,
  issueRelationships,
  nameQualifier,
  normalizeSort,
  scopeQualifiers,
} from '../search/qualifiers.ts'
import type { GitHubRequests } from './requesters.ts'

/** Where and for what to search. Each of `repos` is an owner, a slash and a name. */
export interface GitHubSearchScope<Criteria> {
  org?: string
  repos?: readonly string[]
  criteria?: Criteria
}

interface Paging {
  cursor?: string
  pageSize?: number
}

export interface MyIssuesSearch extends Paging {
  search?: string
  user?: string
  repos?: readonly string[]
  state?: IssueStateFilter
  sort?: IssueSort
  /**
   * Widens only the assigned search, by taking the `any-assignee` relationship in its place.
   */
  includeAllAssignees?: boolean
  /** The relationships to search for; all three when absent. */
  categories?: { authored?: boolean; assigned?: boolean; mentioned?: boolean }
  includeBody?: boolean
}

function searchIssuesByAlias(
  github: GitHubRequests,
  queries: { alias: string; qualifiers: string[] }[],
  options: Paging & {
    scopes: string[]
    includeBody?: boolean
    sort: IssueSort
    operation: string
    projection: ReadProjection
  },
) {
  const { scopes, operation, sort, cursor, pageSize } = options
  return searchByAlias(
    github,
    {
      operation,
      type: 'Issue',
      fields: () => issueFields(options),
      scopes,
      queries: queries.map(({ alias, qualifiers }) => ({ alias, query: qualifiers.join(' ') })),
      sort,
      cursor,
      pageSize,
      mostRows: 300,
    },
    (node: IssueNode, viewer) => ({
      ...toGitHubIssueModel(node, github.provider, options.projection),
      viewer: toIssueAccount(viewer),
    }),
  )
}

/**
 * A scope without criteria counts as one with empty criteria. The sort is normalized here as it is
 * for the `sort` option of the page searches, so both work from the same order.
 */
const issueQualifiers = ({ criteria = {} }: GitHubSearchScope<IssueSearchCriteria>) =>
  buildIssueSearchQualifiers(criteria, normalizeSort(criteria.sort))

/**
 * One scope can give several variants, each a query with its own alias. The page search hands the
 * matching aliases to its mapper, and the count compares the variants.
 */
const pullRequestQueries = ({ criteria = {} }: GitHubSearchScope<PullRequestSearchCriteria>) =>
  buildPullRequestSearchVariants(criteria).map(({ alias, qualifiers }) => ({ alias, query: qualifiers.join(' ') }))

/**
 * Counts the results of each search without reading them. Each scope is counted separately, for the reason that
 * `searchByAlias` explains.
 */
async function readCounts(
  github: GitHubRequests,
  operation: string,
  searches: readonly { scopes: string[]; query: string }[],
): Promise<(number | undefined)[]> {
  // Without searches there would be nothing to select, so no request is sent.
  if (searches.length === 0) return []
  // A search without scopes still needs one query, hence the single empty scope, whose leading
  // space `trim` removes. The scopes `repo:a/b` and `repo:c/d` with the query `is:open` give
  // `repo:a/b is:open` and `repo:c/d is:open`.
  const parts = searches.map(({ scopes, query }) =>
    (scopes.length > 0 ? scopes : ['']).map((scope) => `${scope} ${query}`.trim()),
  )
  // The index runs over the flattened queries of all searches, so that variables and aliases stay
  // distinct within the one request: `$q0` with `s0`, `$q1` with `s1`.
  const read = lookUpAll<number[]>(
    operation,
    parts.flat().map((query, i) => ({
      variables: { [`q${i}`]: ['String!', query] },
      steps: [`s${i}: search(query: $q${i}, type: ISSUE, first: 0)`, 'issueCount'],
    })),
  )
  // `valueOf` throws for a count that couldn't be read, so a single failure fails all the counts.
  const counts = (await github.ask(read)).map((found) => github.valueOf(found))
  // `splice` takes the counts off the front, so the searches must be walked in the order in which
  // `parts` was flattened. Parts of two and one queries with the counts 3, 4 and 5 give 7 and 5.
  // One undefined count makes the sum of its search undefined, since a partial sum would be too
  // low.
  return parts.map((ofSearch) =>
    counts
      .splice(0, ofSearch.length)
      .reduce((sum, count) => (sum === undefined || count === undefined ? undefined : sum + count), 0),
  )
}

export const searchOperations = {
  searchMyIssues(github: GitHubRequests, options: MyIssuesSearch = {}) {
    const { search, user, repos, state, includeAllAssignees, categories } = options
    const sort = normalizeSort(options.sort)
    const scopes = [...(user ? [nameQualifier('user', user)] : []), ...scopeQualifiers({ repos })]
    const base = buildIssueSearchQualifiers({ state, text: search }, sort)
    // Once `categories` is given, whatever it doesn't set is off: `{ authored: true }` leaves a
    // single query.
    const queries = (['assigned', 'mentioned', 'authored'] as const)
      .filter((category) => !categories || categories[category])
      .map((alias) => {
        // The alias stays `assigned` even when the wider relationship is searched.
        const relationship = alias === 'assigned' && includeAllAssignees ? 'any-assignee' : alias
        return { alias, qualifiers: [...base, issueRelationships[relationship].qualifier] }
      })
    // The options are spread first, so that the normalized sort replaces the raw one.
    return searchIssuesByAlias(github, queries, {
      ...options,
      scopes,
      sort,
      operation: 'searchMyIssues',
      projection: 'account',
    })
  },

  searchIssuesPage(
    github: GitHubRequests,
    options: GitHubSearchScope<IssueSearchCriteria> & Paging & { includeBody?: boolean },
  ) {
    const base = issueQualifiers(options)
    // The set drops repeated relationships, so that none is searched twice under the same alias.
    const related = [...new Set(options.criteria?.relationships)].map((word) => issueRelationships[word])
    const queries = related.map(({ alias, qualifier }) => ({ alias, qualifiers: [...base, qualifier] }))
    // Without relationships the base qualifiers are searched alone, as one query.
    return searchIssuesByAlias(github, queries.length > 0 ? queries : [{ alias: 'matched', qualifiers: base }], {
      ...options,
      scopes: scopeQualifiers(options),
      sort: normalizeSort(options.criteria?.sort),
      operation: 'searchIssuesPage',
      projection: 'search',
    })
  },

  /**
   * Searches pull requests. `summary` leaves out what is expensive for GitHub to compute: reviews, checks and whether
   * they can be merged.
   */
  searchPullRequestsPage(
    github: GitHubRequests,
    options: GitHubSearchScope<PullRequestSearchCriteria> &
      Paging & { summary?: boolean; mergeQueue?: boolean; projection?: ReadProjection },
  ) {
    // A projection that the caller gives wins over the default, which follows from `summary`.
    const { summary, cursor, pageSize, projection = summary ? 'search-summary' : 'search' } = options
    const selection = {
      groups: summary ? (['body'] as const) : pullRequestFieldGroups,
      mergeQueue: options.mergeQueue,
    }
    // The viewer is the same for all results, so the account is mapped once, at the first pull
    // request, and that one object is shared by the rest.
    let account: ItemAccount | undefined
    return searchByAlias(
      github,
      {
        operation: 'searchPullRequestsPage',
        type: 'PullRequest',
        fields: (abilities) => pullRequestFields(selection, abilities),
        scopes: scopeQualifiers(options),
        queries: pullRequestQueries(options),
        sort: options.criteria?.sort ?? defaultSort,
        cursor,
        pageSize,
        mostRows: summary ? 300 : 100,
      },
      (node: PullRequestNode, viewer, aliases) => {
        const pullRequest = toGitHubPullRequestModel(node, github.provider, projection)
        const { id } = (pullRequest.viewer = account ??= toPullRequestAccount(viewer))
        const { authoredByMe, reviewRequests } = pullRequest
        // Where a team is asked, only the search knows that the user is in it.
        const isAsked = !authoredByMe && aliases.some((alias) => alias.startsWith('reviewRequested'))
        // `every` also holds for an empty list, so the user is added there too. A user who is
        // already named isn't added twice, and where the requests weren't read at all, the list
        // stays undefined.
        if (isAsked && reviewRequests?.every(({ reviewer }) => reviewer.id !== id))
          reviewRequests.push({ reviewer: account, state: 'REVIEW_REQUESTED', isMyGroup: true })
        return pullRequest
      },
    )
  },

  countIssues: (github: GitHubRequests, scopes: readonly GitHubSearchScope<IssueSearchCriteria>[]) =>
    readCounts(
      github,
      'countIssues',
      scopes.map((scope) => {
        // A scope answers one number from one query, so only its first relationship takes part.
        const related =
          scope.criteria?.relationships?.slice(0, 1).map((word) => issueRelationships[word].qualifier) ?? []
        return { scopes: scopeQualifiers(scope), query: [...issueQualifiers(scope), ...related].join(' ') }
      }),
    ),

  /** Counts pull requests. The variants of a scope can overlap, so the largest of their counts is taken. */
  async countPullRequests(github: GitHubRequests, scopes: readonly GitHubSearchScope<PullRequestSearchCriteria>[]) {
    // Each variant becomes a search that keeps its scope, by which the counts are gathered again
    // below.
    const searches = scopes.flatMap((scope) =>
      pullRequestQueries(scope).map(({ query }) => ({ scope, scopes: scopeQualifiers(scope), query })),
    )
    const counts = await readCounts(github, 'countPullRequests', searches)
    return scopes.map((scope) => {
      // Counts match the searches by position, and scopes are compared as objects. Undefined
      // counts are dropped: 4, undefined and 6 give 6. With none left the answer is undefined, as
      // `Math.max` of nothing would be -Infinity.
      const answered = counts.flatMap((count, i) => (searches[i]!.scope === scope ? (count ?? []) : []))
      return answered.length > 0 ? Math.max(...answered) : undefined
    })
  },
}
