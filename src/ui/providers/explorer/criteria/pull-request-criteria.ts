/*
 * Sets up, narrows and names the criteria by which pull requests are searched.
 * `defaultPullRequestCriteria` gives the starting point, and `fitPullRequestCriteria` reduces
 * criteria to what a provider's capabilities allow. `scopeIdentity` brings a scope into a fixed
 * form that both `pullRequestSearchIdentity` and `countScopesKey` turn into text, so a criterion
 * that is to tell searches apart has to be added there.
 */
import type { PullRequestCapabilities } from '#common/providers/read-answers.ts'
import type {
  PullRequestCriteria,
  PullRequestRelationshipName,
  SearchRequest,
  SearchScope,
} from '#common/providers/read-requests.ts'
import { daysBefore, defaultWindowDays } from './time-window.ts'

export type PullRequestSearchRequest = SearchRequest<PullRequestCriteria> & { criteria: PullRequestCriteria }

export const ownPullRequestRelationships: readonly PullRequestRelationshipName[] = [
  'authored',
  'assigned',
  'review-requested',
]

/**
 * Starts with the person's own pull requests that changed within the last 90 days. The
 * relationships are copied, so the shared list stays as it is.
 */
export const defaultPullRequestCriteria = (now: number): PullRequestCriteria => ({
  relationships: [...ownPullRequestRelationships],
  updatedAfter: daysBefore(now, defaultWindowDays),
})

/** `mine` is what a provider offers of it. */
export function pullRequestPresetOf(
  { relationships = [] }: PullRequestCriteria,
  capabilities: PullRequestCapabilities,
): 'mine' | 'all' | 'custom' {
  if (relationships.length === 0) return 'all'
  // Only the offered relationships have to be there, in whatever order. If a provider lacks
  // `review-requested`, `authored` and `assigned` together already count as `mine`.
  const own = ownPullRequestRelationships.filter((name) => capabilities.relationships.includes(name))
  return own.length === relationships.length && own.every((name) => relationships.includes(name)) ? 'mine' : 'custom'
}

/** What a provider can express of the criteria. */
export function fitPullRequestCriteria(
  criteria: PullRequestCriteria,
  capabilities: PullRequestCapabilities,
): PullRequestCriteria {
  const { createdAfter, draft, text, updatedAfter } = criteria
  const relationships = criteria.relationships?.filter((name) => capabilities.relationships.includes(name))
  const offered = criteria.states?.filter((state) => capabilities.states.includes(state))
  // Hosts that know no merged state count merged pull requests as closed, and the other way round.
  const pair = ['closed', 'merged'] as const
  const isSplit =
    pair.every((state) => criteria.states?.includes(state)) &&
    !pair.every((state) => capabilities.states.includes(state))
  const states = isSplit ? offered?.filter((state) => state !== 'closed' && state !== 'merged') : offered
  // Lists left empty and empty texts fall away. `draft` is compared with undefined instead,
  // because false is a wish of its own and has to reach the provider.
  return {
    ...(relationships?.length && { relationships }),
    ...(states?.length && { states }),
    ...(text && capabilities.text && { text }),
    ...(updatedAfter && capabilities.updatedAfter && { updatedAfter }),
    ...(createdAfter && capabilities.createdAfter && { createdAfter }),
    ...(draft !== undefined && capabilities.draft && { draft }),
  }
}

/** Names the search, alike for all that ask for the same. */
export function pullRequestSearchIdentity(request: PullRequestSearchRequest): string {
  // The provider is put in front because `scopeIdentity` leaves it out: the same scope at two
  // providers must not share a name.
  return JSON.stringify([request.providerId, ...scopeIdentity(request)])
}

type Scope = SearchScope<PullRequestCriteria> & { criteria: PullRequestCriteria }
/**
 * The key goes into `countScopesKey` beside the identity, so two scopes that count the same under
 * different keys stay distinct.
 */
export type PullRequestCountScope = Scope & { key: string }

/**
 * Each value has its position, with null for what is missing. Dropping a missing value instead
 * would move the later ones, and an `updatedAfter` could pass for a `createdAfter`.
 */
function scopeIdentity({ repos = [], org, installation, criteria }: Scope): unknown[] {
  const { relationships = [], text, states = [], updatedAfter, createdAfter, draft, includeArchived } = criteria
  // Repositories are sorted as JSON text and parsed again below, so that they stand in the result
  // as arrays and are not escaped a second time. Choosing b/x and then a/y gives the same as a/y
  // and then b/x.
  const repositories = repos
    .map((repo) => JSON.stringify([repo.owner, repo.name, ...(repo.installation ? [repo.installation] : [])]))
    .toSorted()
  return [
    org ?? null,
    ...(installation ? [installation] : []),
    repositories.map((text) => JSON.parse(text) as unknown),
    relationships.toSorted(),
    text ?? null,
    states.toSorted(),
    updatedAfter ?? null,
    createdAfter ?? null,
    draft ?? null,
    includeArchived === true,
  ]
}

/** Names the scopes, alike for all lists that count the same. */
export const countScopesKey = (scopes: readonly PullRequestCountScope[]): string =>
  JSON.stringify(scopes.map(({ key, ...scope }) => JSON.stringify([key, ...scopeIdentity(scope)])).toSorted())
