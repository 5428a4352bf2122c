import type { ItemAccount, ReadProjection } from '#common/providers/models/item-parts.ts'
import {
  defaultSort,
  type IssueSearchCriteria,
  type IssueSort,
  type IssueStateFilter,
  type PullRequestSearchCriteria,
} from '#common/providers/search-criteria.ts'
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
import { declareVariables } from './aliases.ts'
import type { GitHubRequests } from './requesters.ts'

/** `repos` are texts of owner, a slash and name. */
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
  includeAllAssignees?: boolean
  /** All three when absent. */
  categories?: { authored?: boolean; assigned?: boolean; mentioned?: boolean }
  includeBody?: boolean
}

function searchIssuesByAlias(
  github: GitHubRequests,
  queries: { alias: string; qualifiers: string[] }[],
  options: Paging & { includeBody?: boolean; sort: IssueSort; operation: string; projection: ReadProjection },
) {
  const { operation, sort, cursor, pageSize } = options
  return searchByAlias(
    github,
    {
      operation,
      type: 'Issue',
      fields: () => issueFields(options),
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

const issueQualifiers = ({ criteria = {}, ...scope }: GitHubSearchScope<IssueSearchCriteria>) => [
  ...scopeQualifiers(scope),
  ...buildIssueSearchQualifiers(criteria, normalizeSort(criteria.sort)),
]

function pullRequestQueries({ criteria = {}, ...scope }: GitHubSearchScope<PullRequestSearchCriteria>) {
  const inScope = scopeQualifiers(scope)
  return buildPullRequestSearchVariants(criteria).map(({ alias, qualifiers }) => ({
    alias,
    query: [...inScope, ...qualifiers].join(' '),
  }))
}

/** The count of each search by its alias. It reads no rows. */
async function readCounts(
  github: GitHubRequests,
  operation: string,
  searches: readonly { alias: string; variable: string; query: string }[],
): Promise<Partial<Record<string, { issueCount: number } | null>>> {
  if (searches.length === 0) return {}
  const { declarations, variables } = declareVariables(
    searches.map(({ variable, query }) => ({ [variable]: ['String!', query] })),
  )
  const fields = searches.map(
    ({ alias, variable }) => `${alias}: search(query: $${variable}, type: ISSUE, first: 0) { issueCount }`,
  )
  return (
    (await github.graphql<Record<string, never>>(
      `query ${operation}(${declarations}) { ${fields.join('\n')} }`,
      variables,
    )) ?? {}
  )
}

export const searchOperations = {
  searchMyIssues(github: GitHubRequests, options: MyIssuesSearch = {}) {
    const { search, user, repos, state, includeAllAssignees, categories } = options
    const sort = normalizeSort(options.sort)
    const base = [
      ...(user ? [nameQualifier('user', user)] : []),
      ...scopeQualifiers({ repos }),
      ...buildIssueSearchQualifiers({ state, text: search }, sort),
    ]
    const queries = (['assigned', 'mentioned', 'authored'] as const)
      .filter((category) => !categories || categories[category])
      .map((alias) => {
        const relationship = alias === 'assigned' && includeAllAssignees ? 'any-assignee' : alias
        return { alias, qualifiers: [...base, issueRelationships[relationship].qualifier] }
      })
    return searchIssuesByAlias(github, queries, {
      ...options,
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
    const related = [...new Set(options.criteria?.relationships)].map((word) => issueRelationships[word])
    const queries = related.map(({ alias, qualifier }) => ({ alias, qualifiers: [...base, qualifier] }))
    return searchIssuesByAlias(github, queries.length > 0 ? queries : [{ alias: 'matched', qualifiers: base }], {
      ...options,
      sort: normalizeSort(options.criteria?.sort),
      operation: 'searchIssuesPage',
      projection: 'search',
    })
  },

  /** `summary` leaves out what is costly for GitHub to work out: reviews, checks and whether it can be merged. */
  searchPullRequestsPage(
    github: GitHubRequests,
    options: GitHubSearchScope<PullRequestSearchCriteria> &
      Paging & { summary?: boolean; mergeQueue?: boolean; projection?: ReadProjection },
  ) {
    const { summary, cursor, pageSize, projection = summary ? 'search-summary' : 'search' } = options
    const selection = {
      groups: summary ? (['body'] as const) : pullRequestFieldGroups,
      mergeQueue: options.mergeQueue && github.isCloud,
    }
    let account: ItemAccount | undefined
    return searchByAlias(
      github,
      {
        operation: 'searchPullRequestsPage',
        type: 'PullRequest',
        fields: (features) => pullRequestFields(selection, features),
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
        if (isAsked && reviewRequests?.every(({ reviewer }) => reviewer.id !== id))
          reviewRequests.push({ reviewer: account, state: 'REVIEW_REQUESTED', isMyGroup: true })
        return pullRequest
      },
    )
  },

  async countIssues(github: GitHubRequests, scopes: readonly GitHubSearchScope<IssueSearchCriteria>[]) {
    const searches = scopes.map((scope, i) => {
      const related = scope.criteria?.relationships?.slice(0, 1).map((word) => issueRelationships[word].qualifier) ?? []
      return { alias: `s${i}`, variable: `q${i}`, query: [...issueQualifiers(scope), ...related].join(' ') }
    })
    const counts = await readCounts(github, 'countIssues', searches)
    return searches.map(({ alias }) => counts[alias]?.issueCount)
  },

  /** The variants of a scope can overlap, so its count is that of its largest. */
  async countPullRequests(github: GitHubRequests, scopes: readonly GitHubSearchScope<PullRequestSearchCriteria>[]) {
    const searches = scopes.map((scope, i) =>
      pullRequestQueries(scope).map(({ query }, j) => ({ alias: `s${i}f${j}`, variable: `s${i}f${j}`, query })),
    )
    const counts = await readCounts(github, 'countPullRequests', searches.flat())
    return searches.map((variants) => {
      const answered = variants.flatMap(({ alias }) => counts[alias]?.issueCount ?? [])
      return answered.length > 0 ? Math.max(...answered) : undefined
    })
  },
}
