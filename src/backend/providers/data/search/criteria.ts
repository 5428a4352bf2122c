/** Checks which search criteria a provider supports, and refuses others. */
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { integrationIdOf } from '#common/providers/integration-ids.ts'
import { isProjectScopedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { IssueCapabilities, PullRequestCapabilities } from '#common/providers/read-answers.ts'
import {
  pullRequestRelationshipNames,
  type CountScope,
  type IssueCriteria,
  type PullRequestCriteria,
  type SearchScope,
} from '#common/providers/read-requests.ts'
import { splitOwnerAndProject } from '#common/providers/remotes/link-repos.ts'
import type {
  IssueSearchCriteria,
  PullRequestSearchCriteria,
  RepositoryInput,
} from '#common/providers/search-criteria.ts'
import { getSupportedFilters } from '#backend/providers/integrations/reads/capabilities.ts'
import { checkPullRequestSearchScope } from '#backend/providers/integrations/reads/search-checks.ts'

/**
 * Translates the relationship names of requests into those of the integrations. It serves both the
 * capabilities and the criteria, so a name changed here changes what is offered and what is sent
 * together.
 */
const integrationRelationships = {
  authored: 'author',
  assigned: 'assignee',
  'review-requested': 'review-requested',
  reviewed: 'reviewed-by',
  mentioned: 'mention',
} as const

export const personalRelationships = ['assigned', 'authored', 'mentioned'] as const

/**
 * Undefined means that there is no filtered issue search: either no integration belongs to the
 * provider, or its search offers no relationship. The refusals below rely on this. Sort orders are
 * taken out, as they aren't part of the capabilities.
 */
export function issueSearchCapabilities(providerId: ProviderId): IssueCapabilities | undefined {
  const id = integrationIdOf(providerId)
  if (!id) return undefined
  const { sorts: _, ...capabilities } = getSupportedFilters(id).issueSearch
  return capabilities.relationships.length > 0 ? capabilities : undefined
}

export function pullRequestSearchCapabilities(providerId: ProviderId): PullRequestCapabilities | undefined {
  const id = integrationIdOf(providerId)
  if (!id) return undefined
  const { sorts: _, relationships: offered, ...flags } = getSupportedFilters(id).pullRequestSearch
  // The integration offers its own names, so each request name is translated before the
  // comparison. An offer of `author` and `mention` gives `authored` and `mentioned`, in the order
  // of `pullRequestRelationshipNames`.
  const relationships = pullRequestRelationshipNames.filter((name) => offered.includes(integrationRelationships[name]))
  return relationships.length > 0 ? { relationships, ...flags } : undefined
}

/**
 * An empty list becomes undefined, so it counts as not asked for. Otherwise the result is a copy,
 * which can be changed without touching the request.
 */
const filled = <Item>(list: readonly Item[] | undefined) => (list?.length ? [...list] : undefined)

/**
 * Empty texts and flags that are false become undefined and are then removed. The checks further
 * down depend on it: they take whatever isn't undefined as asked for, so an empty `text` must not
 * survive here.
 */
export const toIssueCriteria = (criteria: IssueCriteria = {}): IssueSearchCriteria =>
  withoutUndefined({
    relationships: filled(criteria.relationships),
    text: criteria.text || undefined,
    state: criteria.state,
    labels: filled(criteria.labels),
    milestone: criteria.milestone || undefined,
    updatedAfter: criteria.updatedAfter,
    createdAfter: criteria.createdAfter,
    withoutLinkedPullRequest: criteria.withoutLinkedPullRequest || undefined,
    includeArchived: criteria.includeArchived || undefined,
  })

/**
 * `draft` is passed on as it is, because false is a real request there. `includeArchived: false`,
 * in contrast, is the same as no request and is dropped.
 */
export const toPullRequestCriteria = (criteria: PullRequestCriteria = {}): PullRequestSearchCriteria =>
  withoutUndefined({
    relationships: filled(criteria.relationships)?.map((name) => integrationRelationships[name]),
    text: criteria.text || undefined,
    states: filled(criteria.states),
    updatedAfter: criteria.updatedAfter,
    createdAfter: criteria.createdAfter,
    draft: criteria.draft,
    includeArchived: criteria.includeArchived || undefined,
  })

/**
 * `namespace` wins over `owner`, which is used only when `namespace` is undefined. With neither,
 * the namespace is an empty text.
 */
export function toRepositoryInputs(providerId: ProviderId, { repos = [] }: SearchScope<unknown>): RepositoryInput[] {
  return repos.map(({ owner, namespace = owner ?? '', name }) => {
    // The split counts only for providers whose repositories lie in projects, and only if it finds
    // a project. In other cases the namespace stays whole, so nested names aren't torn apart.
    const { org, project } = splitOwnerAndProject(namespace)
    return isProjectScopedProvider(providerId) && project ? { namespace: org, project, name } : { namespace, name }
  })
}

/**
 * Names what was asked for but isn't offered: the label `state` with `open` and `merged` asked and
 * only `open` offered gives `state:merged`. Nothing asked gives an empty list.
 */
const lacking = (label: string, asked: readonly string[] = [], offered: readonly string[]) =>
  asked.filter((name) => !offered.includes(name)).map((name) => `${label}:${name}`)

/**
 * Lists the criteria that the provider can't express, separated by commas; an empty text means
 * that all checked ones are fine. A missing state counts as `open`, which needs no support for
 * states, so only another state is refused where `states` isn't offered.
 */
function unsupportedIssueCriteria(capabilities: IssueCapabilities, { criteria }: SearchScope<IssueCriteria>): string {
  const asked = toIssueCriteria(criteria)
  const flags = ['text', 'labels', 'milestone', 'updatedAfter', 'createdAfter', 'withoutLinkedPullRequest'] as const
  return [
    ...lacking('relationship', asked.relationships, capabilities.relationships),
    ...flags.filter((flag) => asked[flag] !== undefined && !capabilities[flag]),
    ...((asked.state ?? 'open') !== 'open' && !capabilities.states ? ['state'] : []),
  ].join(', ')
}

function unsupportedPullRequestCriteria(
  capabilities: PullRequestCapabilities,
  { repos, org, criteria }: SearchScope<PullRequestCriteria>,
): string {
  // The repositories and the organization are added as if they were criteria, so that the same
  // test against the capability flags covers them. An empty repository list counts as not asked
  // for.
  const asked = {
    ...toPullRequestCriteria(criteria),
    repositoryScope: filled(repos),
    organizationScope: org || undefined,
  }
  const flags = [
    'text',
    'updatedAfter',
    'createdAfter',
    'draft',
    'includeArchived',
    'repositoryScope',
    'organizationScope',
  ] as const
  // Relationships are compared under their request names, taken from `criteria`, because the
  // capabilities use those. `asked.relationships` already holds the translated names, and
  // `review-requested` is the only one that reads the same in both.
  return [
    ...lacking('relationship', criteria?.relationships, capabilities.relationships),
    ...lacking('state', asked.states, capabilities.states),
    ...flags.filter((flag) => asked[flag] !== undefined && !capabilities[flag]),
  ].join(', ')
}

type AnyScope = SearchScope<{ relationships?: string[] }>

/** Whether a search is limited to something. `any-assignee` and `unassigned` don't count: they only divide a scope. */
const hasScope = ({ repos, org, criteria }: AnyScope) =>
  Boolean(
    repos?.length ||
    org?.trim() ||
    criteria?.relationships?.some((name) => name !== 'any-assignee' && name !== 'unassigned'),
  )

const noIssueSearch = 'this provider has no filtered issue search'

/**
 * Returns the reason for a refusal, or undefined when the search may run. The scope is checked
 * before the criteria, so a search without limits is refused for that even if its criteria are
 * unsupported too.
 */
export function refuseIssueSearch(providerId: ProviderId, scope: SearchScope<IssueCriteria>): string | undefined {
  const capabilities = issueSearchCapabilities(providerId)
  if (!capabilities) return noIssueSearch
  if (!hasScope(scope))
    return 'the search names no repositories, org or user relationship, which would match every issue on the host'
  const { relationships = [] } = scope.criteria ?? {}
  if (relationships.includes('any-assignee') && relationships.includes('unassigned')) {
    return "'assigned to anyone' and 'unassigned' partition the scope between them and cannot both be requested"
  }
  const unsupported = unsupportedIssueCriteria(capabilities, scope)
  return unsupported ? `these criteria are not expressible: ${unsupported}` : undefined
}

export function refusePullRequestSearch(
  providerId: ProviderId,
  scope: SearchScope<PullRequestCriteria>,
): string | undefined {
  const [id, capabilities] = [integrationIdOf(providerId), pullRequestSearchCapabilities(providerId)]
  if (!id || !capabilities) return 'the provider does not support filtered search'
  // Judges the repositories in the form in which they would be sent. Of the verdicts only
  // `unusable-scope` refuses here; with any other the checks below decide.
  const verdict = checkPullRequestSearchScope(id, toRepositoryInputs(providerId, scope), scope.org)
  if (verdict.reason === 'unusable-scope')
    return `scope values would be dropped after sanitizing (${verdict.scopes.join(', ')})`
  const unsupported = unsupportedPullRequestCriteria(capabilities, scope)
  if (unsupported) return `unsupported criteria (${unsupported})`
  // A missing scope is reported last, so unsupported criteria are named first. The issue search
  // does it the other way round.
  return hasScope(scope) ? undefined : 'the search has no repository, organization, or relationship scope'
}

/**
 * Returns the first problem found, in the order of the scopes, and one bad scope refuses the whole
 * batch. An empty batch passes. `unsupportedOf` supplies the part that differs between issues and
 * pull requests.
 */
function refuseScopes<Scope extends AnyScope & { key: string }>(
  scopes: readonly Scope[],
  unsupportedOf: (scope: Scope) => string,
) {
  const seen = new Set<string>()
  for (const scope of scopes) {
    const { key, criteria } = scope
    // Counts are told apart by their key, so two scopes with the same key couldn't be matched to
    // their answers.
    if (seen.has(key)) return `duplicate scope key '${key}'`
    seen.add(key)
    if (!hasScope(scope)) return `scope '${key}' names no repositories, org or user relationship`
    // Two relationships under one key would leave just one number for both.
    if ((criteria?.relationships?.length ?? 0) > 1)
      return `scope '${key}' requests more than one relationship; give each its own key`
    const unsupported = unsupportedOf(scope)
    if (unsupported) return `scope '${key}' uses criteria this provider cannot express: ${unsupported}`
  }
  return undefined
}

export function refuseIssueCount(
  providerId: ProviderId,
  scopes: readonly CountScope<IssueCriteria>[],
): string | undefined {
  const capabilities = issueSearchCapabilities(providerId)
  return capabilities ? refuseScopes(scopes, (scope) => unsupportedIssueCriteria(capabilities, scope)) : noIssueSearch
}

export function refusePullRequestCount(
  providerId: ProviderId,
  scopes: readonly CountScope<PullRequestCriteria>[],
): string | undefined {
  const capabilities = pullRequestSearchCapabilities(providerId)
  if (!capabilities) return 'this provider has no filtered pull request search'
  return refuseScopes(scopes, (scope) => unsupportedPullRequestCriteria(capabilities, scope))
}
