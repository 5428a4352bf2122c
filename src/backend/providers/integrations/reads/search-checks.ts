/**
 * Refuses requests that a provider doesn't support before anything is sent. Leaving a criterion out would answer
 * another question.
 */
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import {
  isRepositoryList,
  type IssueRelationship,
  type IssueSearchCriteria,
  type PullRequestSearchCriteria,
  type RepositoriesInput,
  type RepositoryInput,
} from '#common/providers/search-criteria.ts'
import { providerTable } from '#backend/providers/clients/facade/provider-table.ts'
import { getSupportedFilters } from './capabilities.ts'

/**
 * `criteria` holds the refused words as the caller will read them, such as 'sort:' followed by the
 * value, or a bare flag name like 'milestone'. Contradictory relationships are found for issues
 * only.
 */
export type CriteriaRefusal =
  | { reason: 'unsupported-search' | 'contradictory-relationships' }
  | { reason: 'unsupported-criteria'; criteria: string[] }

/**
 * The two reasons about unsupported scopes come from the pull request check alone. `scopes` holds
 * the names that can't be used.
 */
export type ScopeRefusal =
  | { reason: 'repo-ids' | 'unscoped' | 'unsupported-repository-scope' | 'unsupported-organization-scope' }
  | { reason: 'unusable-scope'; scopes: string[] }

/**
 * An undefined `reason` marks acceptance. `repos` is then undefined if an organization or a
 * relationship bounds the search instead of a list.
 */
export type ScopeVerdict = { reason?: undefined; repos: RepositoryInput[] | undefined } | ScopeRefusal

/**
 * These tie a search to the current user and so bound it. 'any-assignee' and 'unassigned' don't,
 * and are therefore missing here.
 */
const personalRelationships: readonly IssueRelationship[] = ['assigned', 'authored', 'mentioned']

/** The `label` and each value that the provider doesn't support. */
const lacking = <Value extends string>(
  label: string,
  asked: readonly (Value | undefined)[] = [],
  supported: readonly Value[],
) => asked.flatMap((value) => (value === undefined || supported.includes(value) ? [] : `${label}:${value}`))

/**
 * A flag counts as asked when its value is truthy. `NoInfer` takes the flag names from `asked`
 * alone, so the compiler demands an entry in `supported` for each of them.
 */
const lackingFlags = <Flag extends string>(asked: Record<Flag, unknown>, supported: NoInfer<Record<Flag, boolean>>) =>
  (Object.keys(asked) as Flag[]).filter((flag) => asked[flag] && !supported[flag])

const refuseCriteria = (criteria: string[]): CriteriaRefusal | undefined =>
  criteria.length > 0 ? { reason: 'unsupported-criteria', criteria } : undefined

export function checkIssueSearchCriteria(
  id: IntegrationId,
  criteria: IssueSearchCriteria = {},
): CriteriaRefusal | undefined {
  if (!providerTable[id].supportedIssueSearch) return { reason: 'unsupported-search' }
  const { relationships, text, labels, milestone, updatedAfter, createdAfter, withoutLinkedPullRequest, state, sort } =
    criteria
  // Comes before the support check, so the caller hears of the contradiction even if the provider
  // lacks one of the two.
  if (relationships?.includes('any-assignee') && relationships.includes('unassigned')) {
    return { reason: 'contradictory-relationships' }
  }
  const supported = getSupportedFilters(id).issueSearch
  // Trimming the text and taking the number of labels makes blank text and an empty list falsy, so
  // neither is refused as an unsupported filter.
  const flags = {
    text: text?.trim(),
    labels: labels?.length,
    milestone,
    updatedAfter,
    createdAfter,
    withoutLinkedPullRequest,
  }
  // Gathers every refused criterion, not just the first. Asking for 'open' is accepted without
  // support for states; another state is then refused as 'state'.
  return refuseCriteria([
    ...lacking('relationships', relationships, supported.relationships),
    ...lackingFlags(flags, supported),
    ...(state && state !== 'open' && !supported.states ? ['state'] : []),
    ...lacking('sort', [sort], supported.sorts),
  ])
}

export function checkPullRequestSearchCriteria(
  id: IntegrationId,
  criteria: PullRequestSearchCriteria = {},
): CriteriaRefusal | undefined {
  const supported = getSupportedFilters(id).pullRequestSearch
  // Support for the search as a whole is read from its relationships: a provider without any has
  // no filtered search.
  if (supported.relationships.length === 0) return { reason: 'unsupported-search' }
  const { relationships, states, text, updatedAfter, createdAfter, includeArchived, draft, sort } = criteria
  // `draft` is compared with undefined because false is a real filter too, while a false
  // `includeArchived` asks for nothing.
  return refuseCriteria([
    ...lacking('relationships', relationships, supported.relationships),
    ...lacking('states', states, supported.states),
    ...lackingFlags(
      { text: text?.trim(), updatedAfter, createdAfter, includeArchived, draft: draft !== undefined },
      supported,
    ),
    ...lacking('sort', [sort], supported.sorts),
  ])
}

export function checkIssueSearchScope(
  id: IntegrationId,
  repos: RepositoriesInput = [],
  org?: string,
  criteria?: IssueSearchCriteria,
): ScopeVerdict {
  // Ids are refused first, since the later checks read a namespace and a name from each entry.
  if (!isRepositoryList(repos)) return { reason: 'repo-ids' }
  return checkScopeNames(
    id,
    repos,
    org,
    criteria?.relationships?.some((word) => personalRelationships.includes(word)),
  )
}

export function checkPullRequestSearchScope(
  id: IntegrationId,
  repos: RepositoriesInput = [],
  org?: string,
  criteria?: PullRequestSearchCriteria,
): ScopeVerdict {
  const { repositoryScope, organizationScope } = getSupportedFilters(id).pullRequestSearch
  if (!isRepositoryList(repos)) return { reason: 'repo-ids' }
  if (repos.length > 0 && !repositoryScope) return { reason: 'unsupported-repository-scope' }
  if (org && !organizationScope) return { reason: 'unsupported-organization-scope' }
  // Unlike for issues, any relationship at all bounds a pull request search, so no list of words
  // is consulted.
  return checkScopeNames(id, repos, org, Boolean(criteria?.relationships?.length))
}

function checkScopeNames(
  id: IntegrationId,
  repos: RepositoryInput[],
  org: string | undefined,
  isPersonal = false,
): ScopeVerdict {
  // Double quotes and control characters are refused for every provider, blanks and apostrophes
  // unless the provider allows them. The test runs on the trimmed name: ' acme ' passes, while 'my
  // org' needs a provider that allows blanks.
  const forbidden = providerTable[id].allowsBlanksInScopeNames ? /["\p{Cc}]/u : /["'\s\p{Cc}]/u
  const isUnusable = (name: string) => name.trim() === '' || forbidden.test(name.trim())
  const scopes = [
    ...(org && isUnusable(org) ? [org] : []),
    ...repos
      .filter(({ namespace, name }) => [namespace, name].some(isUnusable))
      .map(({ namespace, name }) => `${namespace}/${name}`),
  ]
  if (scopes.length > 0) return { reason: 'unusable-scope', scopes }
  if (repos.length > 0) return { repos }
  // Without repositories, an organization or a personal relationship must bound the search.
  return org || isPersonal ? { repos: undefined } : { reason: 'unscoped' }
}
