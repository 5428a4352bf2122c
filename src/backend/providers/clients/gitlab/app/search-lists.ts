/**
 * Runs a filtered search as lists of GitLab's REST API: one for each project, relationship and state, since it has no
 * "or".
 */
import type { ProviderPage } from '#common/providers/provider-records.ts'
import {
  defaultSort,
  type IssueRelationship,
  type IssueSearchCriteria,
  type IssueSort,
  type PullRequestRelationship,
  type PullRequestSearchCriteria,
  type RepositoryInput,
} from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { ProviderArgumentError } from '#backend/providers/clients/core/errors.ts'
import { lookupSortTable } from '#backend/providers/clients/core/paging.ts'
import { pageInfoOfHeaders, restIssueSorts } from '../model/rest-records.ts'
import type { GitLabRequests } from './requests.ts'

type Query = Record<string, string | boolean | undefined>

export interface SearchList {
  /** Identifies the list. It is the same on every page of the search, whatever its dates. */
  key: string
  /** The project's path, for a list of a single project. */
  repositoryId?: string
  address: string
  /**
   * The filters without paging, which `readSearchList` adds for each page.
   */
  query: Query
}

/**
 * Where to search: `repos` comes before `org`, and with neither the search covers the whole
 * account.
 */
interface Scope<Criteria> {
  repos?: readonly RepositoryInput[]
  org?: string
  criteria?: Criteria
}

/**
 * Makes one list for each pair of place and variant: two projects with three variants give six
 * lists. An empty `repos` counts as none given.
 */
function listsOf(
  kind: 'issues' | 'merge_requests',
  { repos, org }: Scope<unknown>,
  shared: Query,
  variants: Query[],
): SearchList[] {
  const places: { repositoryId?: string; address: string }[] = repos?.length
    ? repos
        .map(({ namespace, name }) => `${namespace}/${name}`)
        .map((id) => ({ repositoryId: id, address: path`v4/projects/${id}/${kind}` }))
    : [{ address: org ? path`v4/groups/${org}/${kind}` : `v4/${kind}` }]
  // The variant is spread last so that it can replace a shared value: `scope: 'assigned_to_me'`
  // overrides `scope: 'all'`. The key takes only the address and the variant's values, because the
  // dates are in `shared` and must not change it.
  return places.flatMap((place) =>
    variants.map((variant) => ({
      ...place,
      key: [place.address, ...Object.values(variant)].join(' '),
      query: { ...shared, ...variant },
    })),
  )
}

/**
 * Builds the filters that all lists of a search have in common. The wide `scope` is the starting
 * point that a relationship may narrow, and a text of blanks only becomes undefined, so it doesn't
 * filter.
 */
function sharedQuery(
  criteria: Pick<IssueSearchCriteria, 'text' | 'updatedAfter' | 'createdAfter' | 'includeArchived'> & {
    sort?: IssueSort
  },
): Query {
  const [order_by, sort] = lookupSortTable('gitlabAccountWide', restIssueSorts, criteria.sort ?? defaultSort)
  return {
    scope: 'all',
    search: criteria.text?.trim() || undefined,
    updated_after: criteria.updatedAfter,
    created_after: criteria.createdAfter,
    non_archived: !criteria.includeArchived,
    order_by,
    sort,
  }
}

/**
 * Turns relationships into query variants, one for each distinct word. Without words it answers
 * one empty variant and not an empty array, from which `listsOf` would make no list at all. A word
 * without an entry throws, as dropping it would widen the search.
 */
function relationshipQueries<Word extends string>(
  words: readonly Word[] | undefined,
  table: Partial<Record<Word, Query>>,
): Query[] {
  if (!words?.length) return [{}]
  return [...new Set(words)].map((word) => {
    const query = table[word]
    if (!query) throw new ProviderArgumentError('gitlab', `GitLab cannot search by the '${word}' relationship`)
    return query
  })
}

/**
 * GitLab's filter says `opened`; the other words, `all` among them, pass unchanged.
 */
const stateOf = (word: string) => (word === 'open' ? 'opened' : word)

/**
 * Makes the lists for issues. The criteria hold a single state, so it belongs to the shared
 * filters, and only the relationships make variants.
 */
export function issueSearchLists(scope: Scope<IssueSearchCriteria>): SearchList[] {
  const { criteria = {} } = scope
  const shared = {
    ...sharedQuery(criteria),
    state: stateOf(criteria.state ?? 'open'),
    labels: criteria.labels?.join(',') || undefined,
    milestone: criteria.milestone,
  }
  const variants = relationshipQueries<IssueRelationship>(criteria.relationships, {
    assigned: { scope: 'assigned_to_me' },
    authored: { scope: 'created_by_me' },
    'any-assignee': { assignee_id: 'Any' },
    unassigned: { assignee_id: 'None' },
  })
  return listsOf('issues', scope, shared, variants)
}

/** The lists that answer a search. `username` is the current user's, and needed only for `review-requested`. */
export function mergeRequestSearchLists(
  scope: Scope<PullRequestSearchCriteria>,
  username: string | undefined,
): SearchList[] {
  const { criteria = {} } = scope
  const { draft, states = [] } = criteria
  // `wip` has three cases: an unset `draft` doesn't filter, true asks for drafts only, and false
  // leaves them out.
  const shared = { ...sharedQuery(criteria), wip: draft === undefined ? undefined : draft ? 'yes' : 'no' }
  // `all` makes the other states needless, and no states means open ones. Repeated words would
  // read the same list twice, so they are removed.
  const wanted = states.includes('all') ? ['all'] : states.length > 0 ? [...new Set(states)] : ['open']
  // Without a username, `review-requested` has no entry and is refused, where an empty filter
  // would find everybody's merge requests. Each relationship is then paired with each state: two
  // of each make four variants, and the state becomes part of the key.
  const variants = relationshipQueries<PullRequestRelationship>(criteria.relationships, {
    author: { scope: 'created_by_me' },
    assignee: { scope: 'assigned_to_me' },
    'review-requested': username ? { reviewer_username: username } : undefined,
  }).flatMap((related) => wanted.map((word) => ({ ...related, state: stateOf(word) })))
  return listsOf('merge_requests', scope, shared, variants)
}

/** Reads one page of a list. GitLab gives no total for a list of more than 10,000. */
export async function readSearchList(
  gitlab: GitLabRequests,
  { address, query }: SearchList,
  page: number,
  pageSize: number,
): Promise<ProviderPage<unknown[]>> {
  // The page and its size come last, so they win over values of the same name in the query.
  const { body, headers } = await gitlab.request<unknown[]>(address, { ...query, page, per_page: pageSize })
  return { data: body, pageInfo: pageInfoOfHeaders(headers) }
}
