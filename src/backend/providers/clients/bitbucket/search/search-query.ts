/*
 * Turns a pull request search for Bitbucket Data Center into a resolved form and a key that
 * identifies it. Resolving first refuses what the server cannot search by, then brings
 * repositories, relationships and states into a fixed order, and splits the search into facets,
 * each one list to read. The key digests that resolved form together with the connection, so two
 * searches that differ only in the order or letter case of their repositories get the same key.
 */
import type { ItemAccount } from '#common/providers/models/item-parts.ts'
import {
  defaultSort,
  type PullRequestSearchCriteria,
  type PullRequestSort,
  type RepositoryInput,
} from '#common/providers/search-criteria.ts'
import { toProviderPullRequestStates } from '#backend/providers/integrations/git-host/pull-request-mapper.ts'
import { digestOf } from '#backend/providers/clients/core/digest.ts'
import { serverStates } from '../model/server-records.ts'
import type { ServerPullRequestState } from '../model/server-wire.ts'
import { type DataCenter, isUsableName } from './listing.ts'

/**
 * The order here is the order of the facets: asked relationships are picked by filtering this
 * list, so `reviewed-by, author` and `author, reviewed-by` resolve alike.
 */
export const searchRelationships = ['author', 'review-requested', 'reviewed-by'] as const

/**
 * A sort without an entry here is refused when a search is resolved.
 */
export const searchOrders: Partial<Record<PullRequestSort, 'NEWEST' | 'OLDEST'>> = {
  'updated:desc': 'NEWEST',
  'updated:asc': 'OLDEST',
}

/** One list of the server. A search joins several such facets, which never hold the same pull request. */
export interface Facet {
  /** The repository; without one, the facet is the user's dashboard. */
  repo?: RepositoryInput
  relationship?: (typeof searchRelationships)[number]
  /**
   * Set only on the two dashboard facets that `reviewed-by` splits into.
   */
  role?: 'REVIEWER' | 'PARTICIPANT'
}

export interface DataCenterSearch {
  repos?: readonly RepositoryInput[]
  org?: string
  criteria?: PullRequestSearchCriteria
  /** The current user, who is needed for relationships. */
  currentUser?: ItemAccount
}

export interface ResolvedSearch {
  facets: Facet[]
  /** The states to search; undefined for all. */
  states: ServerPullRequestState[] | undefined
  sort: PullRequestSort
  text: string
  draft: boolean | undefined
  includeArchived: boolean
  currentUser: ItemAccount | undefined
}

/**
 * Lower case makes `ACME/a` and `acme/A` one repository, both for removing duplicates and in the
 * search key.
 */
export const searchKeyOfRepository = (namespace: string | undefined, name: string | undefined): string =>
  `${namespace}/${name}`.toLowerCase()

export function resolveDataCenterPullRequestSearch({
  repos = [],
  org,
  criteria = {},
  currentUser,
}: DataCenterSearch): ResolvedSearch {
  const { sort = defaultSort, relationships: asked = [], states } = criteria
  if (org) throw new Error('Bitbucket Data Center cannot scope a pull request search to a project')
  if (criteria.updatedAfter !== undefined || criteria.createdAfter !== undefined) {
    throw new Error('Bitbucket Data Center cannot filter a pull request search by date')
  }
  // `hasOwn` looks at the table's own entries only, so an inherited name such as `toString` is not
  // taken for a sort.
  if (!Object.hasOwn(searchOrders, sort))
    throw new Error(`Bitbucket Data Center cannot order a pull request search by '${sort}'`)
  const unsupported = asked.find((each) => !searchRelationships.some((supported) => supported === each))
  if (unsupported)
    throw new Error(`Bitbucket Data Center cannot search pull requests by the '${unsupported}' relationship`)
  if (asked.length > 0 && !currentUser)
    throw new Error('A Bitbucket Data Center relationship search requires the current user')

  // Of repositories with the same key, the last spelling given is kept. Sorting by key then makes
  // the order of the input irrelevant.
  const byKey = new Map(repos.map((repo) => [searchKeyOfRepository(repo.namespace, repo.name), repo]))
  const repositories = [...byKey].sort(([a], [b]) => (a < b ? -1 : 1)).map(([, repo]) => repo)
  // An empty list passes this check; whether a search without repositories is allowed is decided
  // by the number of facets below.
  if (!repositories.every(({ namespace, name }) => isUsableName(namespace) && isUsableName(name))) {
    throw new Error('Invalid Bitbucket Data Center repository for a pull request search')
  }
  const facets = facetsOf(
    repositories,
    searchRelationships.filter((each) => asked.includes(each)),
  )
  if (facets.length === 0) {
    throw new Error('A Bitbucket Data Center pull request search must be scoped by repositories or a relationship')
  }
  // The states are sorted because they go into the search key, where another order would make
  // another key.
  return {
    facets,
    states: states?.includes('all')
      ? undefined
      : toProviderPullRequestStates(states)
          .map((state) => serverStates[state])
          .sort(),
    sort,
    text: criteria.text?.trim() ?? '',
    draft: criteria.draft,
    includeArchived: criteria.includeArchived === true,
    currentUser,
  }
}

/**
 * With repositories, every repository is paired with every relationship: two of each make four
 * facets. Without them each relationship reads the dashboard, where `reviewed-by` needs one list
 * per role, so `author` plus `reviewed-by` makes three.
 */
function facetsOf(repositories: readonly RepositoryInput[], relationships: Facet['relationship'][]): Facet[] {
  if (repositories.length > 0) {
    return repositories.flatMap((repo) =>
      relationships.length > 0 ? relationships.map((relationship) => ({ repo, relationship })) : [{ repo }],
    )
  }
  return relationships.flatMap((relationship): Facet[] =>
    relationship === 'reviewed-by'
      ? [
          { relationship, role: 'REVIEWER' },
          { relationship, role: 'PARTICIPANT' },
        ]
      : [{ relationship }],
  )
}

/**
 * Whatever changes which rows come back, or their order, has to be part of this digest. Left out,
 * a cursor of one search would pass for one of another.
 */
export function dataCenterSearchKey({ connectionId, baseUrl }: DataCenter, search: ResolvedSearch): string {
  const { facets, states, text, draft, includeArchived, currentUser, sort } = search
  return digestOf([
    connectionId,
    baseUrl,
    facets.map(({ repo, relationship, role }) => [
      repo && searchKeyOfRepository(repo.namespace, repo.name),
      relationship,
      role,
    ]),
    states,
    text,
    draft,
    includeArchived,
    currentUser && [currentUser.id, currentUser.username],
    sort,
  ])
}
