/*
 * Searches GitHub for pull requests and issues, by repository or by user. Filters become a list of
 * search qualifiers, `queryText` joins them with the kind and state, and `readSearch` makes the
 * GraphQL read that `github.ask` runs. `toSearchPage` then maps the nodes and notes whether the
 * result is complete. Searches by repository go through `searchRepositories`, which calls back
 * with a scope and cursor and relies on that note to decide whether to search the repositories one
 * by one. The search for a user's issues runs two searches side by side and joins their pages and
 * cursors.
 */
import type { PullRequestState } from '#common/providers/models/pull-request.ts'
import type {
  ProviderIssueRecord,
  ProviderPage,
  ProviderPullRequestRecord,
  ProviderPullRequestState,
} from '#common/providers/provider-records.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import { defaultSort, type IssueSort, type RepositoryInput } from '#common/providers/search-criteria.ts'
import { compareIssueRecords } from '#backend/providers/clients/core/issue-order.ts'
import { clampPageSize, lookupSortTable } from '#backend/providers/clients/core/paging.ts'
import { findAt, unlessCutShort, writeDocument, type Found, type GitHubRead } from '../host/read.ts'
import { mapGitHubState } from '../model/item-models.ts'
import type { IssueNode, PagedConnection, PullRequestNode } from '../model/nodes.ts'
import {
  accountFields,
  databaseIdField,
  issueFields,
  pageInfoFields,
  type PullRequestFieldGroup,
  type Selection,
} from '../model/selections.ts'
import { searchResultLimit } from '../search/aliased-search.ts'
import {
  nameQualifier,
  pullRequestStateQualifier,
  quotedQualifier,
  sortQualifiers,
  timeQualifier,
} from '../search/qualifiers.ts'
import { graphQLPageSize, required, toPage, type GitHubConnection } from './connection.ts'
import { pullRequestRecordFields } from './pull-request-reads.ts'
import { toIssueRecord, toPullRequestRecord } from './records.ts'
import { searchRepositories } from './search-recovery.ts'

interface SearchOptions {
  cursor?: string
  maxPageSize?: number
  /**
   * Unless this is set, `archived:false` goes into the query.
   */
  includeFromArchivedRepos?: boolean
}

interface PullRequestSearch extends SearchOptions {
  /**
   * Absent or empty means open pull requests only, not all of them.
   */
  states?: ProviderPullRequestState[]
  isDraft?: boolean
  fields?: PullRequestFieldGroup[]
}

interface IssueSearch extends SearchOptions {
  states?: ('open' | 'closed')[]
}

interface RepositoryFilters {
  repos: RepositoryInput[]
  /** Qualifiers that the caller has written. */
  startQuery?: string
  assigneeLogins?: string[]
  updatedBefore?: string
  authorLogin?: string
  reviewRequestedLogin?: string
  mentionLogin?: string
  labelNames?: string[]
  /**
   * What one search takes from the recovery budget of 30. At 2, the first search and 14 more fit
   * in.
   */
  costPerRequest?: number
}

/**
 * `issueCount` is the number of all matches, not of the nodes on this page.
 */
type Results<Node> = PagedConnection<Node> & { issueCount: number }

/**
 * Empty parts are dropped, so callers pass an empty text for what does not apply. An issue search
 * with `is:open`, default options and `sort:updated` gives `is:issue is:open archived:false
 * sort:updated`.
 */
const queryText = (kind: string, state: string, { includeFromArchivedRepos }: SearchOptions, ...rest: string[]) =>
  [`is:${kind}`, state, includeFromArchivedRepos ? '' : 'archived:false', ...rest].filter(Boolean).join(' ')

/** Makes a search. `query` may depend on what the installation supports. */
const readSearch = <Node>(
  type: 'Issue' | 'PullRequest',
  { query, cursor, first }: { query: Selection; cursor: string | undefined; first: number },
  fields: Selection,
): GitHubRead<Found<Results<Node>>> => ({
  what: 'search',
  // GitHub's `ISSUE` type covers pull requests too, so the `is:` qualifier picks the kind and the
  // fragment on the type gives its fields. Both query and fields are functions because they can
  // depend on the abilities, known only when the document is written.
  write: (abilities) =>
    writeDocument(
      'query SearchIssuesOrPullRequests',
      { query: ['String!', query(abilities)], after: ['String', cursor] },
      `search(query: $query, type: ISSUE, first: ${first}, after: $after) {
        issueCount ${pageInfoFields} nodes { ... on ${type} { ${fields(abilities)} } }
      }`,
    ),
  read: (answer) => unlessCutShort(findAt(answer, 'search')),
})

function toSearchPage<Node, Item>(found: Found<Results<Node>>, message: string, map: (node: Node) => Item) {
  const search = required(found, message)
  const totalCount = search.issueCount
  // Matches beyond the limit cannot be paged to, so the page is partial and carries the
  // `provider-limit` omission that `searchRepositories` looks for. A total equal to the limit does
  // not count as beyond it. A null node also makes the page partial, but without an omission.
  const metadata: ProviderReadMetadata =
    totalCount > searchResultLimit
      ? { completeness: 'partial', omissions: [{ kind: 'provider-limit', limit: searchResultLimit, totalCount }] }
      : { completeness: search.nodes?.includes(null) ? 'partial' : 'complete' }
  return { ...toPage(search, map), metadata }
}

async function searchPullRequests(github: GitHubConnection, input: PullRequestSearch & { query: string }) {
  const { cursor, isDraft } = input
  const states: ProviderPullRequestState[] = input.states?.length ? input.states : ['OPEN']
  // Open and merged ones have no qualifier in common, so all are searched and the others dropped here.
  const needsAll = states.includes('OPEN') && states.includes('MERGED')
  // For `OPEN` with `MERGED` the query has no state at all, and closed ones that come back are
  // dropped by the filter at the end.
  const stateQualifier = needsAll
    ? ''
    : pullRequestStateQualifier(states.map((state): PullRequestState => mapGitHubState(state)))
  const first = clampPageSize(input.maxPageSize, 30, graphQLPageSize)
  const query: Selection = ({ has }) => {
    // Compares with undefined because false is a filter of its own, `draft:false`. Where the
    // installation lacks the field, the qualifier is left out and drafts are not filtered.
    const draft = isDraft !== undefined && has('PullRequest.isDraft') ? `draft:${isDraft}` : ''
    return queryText('pr', stateQualifier, input, input.query, draft)
  }
  const read = readSearch<PullRequestNode>(
    'PullRequest',
    { query, cursor, first },
    pullRequestRecordFields(input.fields),
  )
  const page = toSearchPage(await github.ask(read), 'Could not search pull requests', toPullRequestRecord)
  // Filters after paging, so a page can hold fewer items than asked for, even none, while
  // `pageInfo` still announces a next one.
  return { ...page, data: page.data.filter(({ state }) => states.includes(state)) }
}

async function searchIssues(github: GitHubConnection, input: IssueSearch & { query: string }) {
  // The set removes duplicates, so `open` given twice still searches open issues only. No states,
  // or an empty list, means open; both states leave the state qualifier out.
  const [state = 'open', ...others] = new Set(input.states)
  const text = queryText('issue', others.length > 0 ? '' : `is:${state}`, input, input.query)
  const read = readSearch<IssueNode>(
    'Issue',
    {
      query: () => text,
      cursor: input.cursor,
      first: clampPageSize(input.maxPageSize, graphQLPageSize, graphQLPageSize),
    },
    (abilities) => `${issueFields({ account: accountFields })} ${databaseIdField('Issue', abilities)}`,
  )
  return toSearchPage(await github.ask(read), 'Could not search issues', toIssueRecord)
}

const labelQualifiers = (labelNames: string[] = []) => labelNames.flatMap((name) => quotedQualifier('label', name))

/**
 * Turns the filters into qualifiers; absent ones add nothing. The repository scope is not among
 * them, as `searchRepositories` supplies it for each search.
 */
function filterQualifiers(filters: RepositoryFilters): string[] {
  const named = (key: string, login: string | undefined) => (login ? [nameQualifier(key, login)] : [])
  // Splits the caller's query at spaces outside quotes: `label:"help wanted" is:open` gives two
  // parts. A quote that is never closed matches neither branch and is dropped, so it cannot run on
  // into the qualifiers that follow.
  return [
    ...(filters.startQuery?.match(/(?:[^\s"]|"[^"]*")+/g) ?? []),
    ...(filters.assigneeLogins ?? []).flatMap((login) => named('assignee', login)),
    ...timeQualifier('updated:<', filters.updatedBefore),
    ...named('author', filters.authorLogin),
    ...named('review-requested', filters.reviewRequestedLogin),
    ...named('mentions', filters.mentionLogin),
    ...labelQualifiers(filters.labelNames),
  ]
}

const sortQualifierOf = (sort: IssueSort) => lookupSortTable('github', sortQualifiers, sort)

function searchPullRequestsIn(
  github: GitHubConnection,
  input: PullRequestSearch & { repos?: RepositoryInput[]; costPerRequest?: number },
  qualifiers: string[],
) {
  // Without repositories there is nothing to search one by one, so the first page is the answer.
  return searchRepositories({
    repos: input.repos ?? [],
    cursor: input.cursor,
    costPerRequest: input.costPerRequest,
    // Cursor and query must come after the spread: recovery starts each repository without a
    // cursor, and the caller's own must not return.
    search: (scope, cursor) =>
      searchPullRequests(github, { ...input, cursor, query: [...qualifiers, ...scope].join(' ') }),
    // Newest update first. It is used only when recovery merges several searches; otherwise
    // GitHub's order stands.
    compare: (a: ProviderPullRequestRecord, b) => b.updatedDate.getTime() - a.updatedDate.getTime(),
  })
}

/** The answer for a search without repositories, which would otherwise search all of GitHub. */
const emptyPage = <Item>(): ProviderPage<Item[]> => ({ data: [], pageInfo: { hasNextPage: false, endCursor: null } })

export const searchReads = {
  searchPullRequests,
  searchIssues,

  // Needs no check for missing repositories, since the `involves` qualifier already binds the
  // search to the user.
  getPullRequestsAssociatedWithUser: (
    github: GitHubConnection,
    input: PullRequestSearch & { username: string; labelNames?: string[]; repos?: RepositoryInput[] },
  ) =>
    searchPullRequestsIn(github, input, [
      nameQualifier('involves', input.username),
      ...labelQualifiers(input.labelNames),
    ]),

  async getPullRequestsForRepos(github: GitHubConnection, input: PullRequestSearch & RepositoryFilters) {
    if (input.repos.length === 0) return emptyPage<ProviderPullRequestRecord>()
    return searchPullRequestsIn(github, input, ['sort:updated', ...filterQualifiers(input)])
  },

  async getIssuesForRepos(
    github: GitHubConnection,
    input: IssueSearch & Omit<RepositoryFilters, 'reviewRequestedLogin'> & { sort?: IssueSort },
  ) {
    if (input.repos.length === 0) return emptyPage<ProviderIssueRecord>()
    const { sort = defaultSort } = input
    // The same `sort` picks the qualifier and the comparison below, so merged results follow the
    // order asked of GitHub.
    const qualifiers = [sortQualifierOf(sort), ...filterQualifiers(input)]
    return searchRepositories({
      repos: input.repos,
      cursor: input.cursor,
      costPerRequest: input.costPerRequest,
      search: (scope, cursor) => searchIssues(github, { ...input, cursor, query: [...qualifiers, ...scope].join(' ') }),
      compare: compareIssueRecords(sort),
    })
  },

  /**
   * Searches the issues that concern the user, with two searches. The cursor joins theirs by `;`, each of them `null`
   * once its search has ended.
   */
  async getIssuesAssociatedWithUser(
    github: GitHubConnection,
    input: IssueSearch & { username: string; labelNames?: string[]; sort?: IssueSort },
  ): Promise<ProviderPage<ProviderIssueRecord[]>> {
    const { username, sort } = input
    // With `abc;null` the author search goes on at `abc` and the assignee search is skipped.
    // Without a cursor both entries are undefined, and both searches start at their first page.
    const cursors = input.cursor?.split(';') ?? []
    // Both run at once, and `Promise.all` keeps their order. The position must stay the same from
    // page to page, because it tells which part of the cursor belongs to which search.
    const sides = await Promise.all(
      ['author', 'assignee'].map(async (key, side) => {
        if (cursors[side] === 'null') return emptyPage<ProviderIssueRecord>()
        const qualifiers = [
          ...(sort ? [sortQualifierOf(sort)] : []),
          nameQualifier(key, username),
          ...labelQualifiers(input.labelNames),
        ]
        return searchIssues(github, { ...input, cursor: cursors[side], query: qualifiers.join(' ') })
      }),
    )
    const issues = new Map<string, ProviderIssueRecord>()
    // An issue that the user both wrote and is assigned to comes from both searches; the first
    // entry, from the author search, is kept.
    for (const issue of sides.flatMap(({ data }) => data)) issues.getOrInsert(issue.id, issue)
    // Without a sort, the author's issues come before the assigned ones. If only the author search
    // has more, at `abc`, the next cursor is `abc;null`; once both have ended it is `null;null`
    // and `hasNextPage` is false. A skipped search has no metadata to merge.
    return {
      data: sort ? [...issues.values()].sort(compareIssueRecords(sort)) : [...issues.values()],
      pageInfo: {
        hasNextPage: sides.some(({ pageInfo }) => pageInfo?.hasNextPage),
        endCursor: sides.map(({ pageInfo }) => (pageInfo?.hasNextPage && pageInfo.endCursor) || 'null').join(';'),
      },
      metadata: mergeCompleteness(sides[0]?.metadata, sides[1]?.metadata),
    }
  },
}
