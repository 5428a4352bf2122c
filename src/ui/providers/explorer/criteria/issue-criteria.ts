/*
 * Builds, narrows and names the criteria by which issues are searched. A preset or a filter option
 * yields criteria, and `issueSearchRequest` passes them through `fitIssueCriteria`, so that a
 * request carries only what the provider's capabilities allow. The same options, applied one at a
 * time to the current criteria, give the scopes that are counted for them. The key builders sort
 * lists and fill in defaults, so that order and omitted values make no difference. The
 * repositories of items are worked out here too, so that both kinds of key rest on
 * `repositoryKey`. Nothing is kept between calls, and the time comes in as `now`.
 */
import type { IssueCapabilities, ProviderRepo } from '#common/providers/read-answers.ts'
import type { CountScope, IssueCriteria, SearchRequest, SearchScope } from '#common/providers/read-requests.ts'
import { isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import { joinOwnerAndProject } from '#common/providers/remotes/link-repos.ts'
import { issueStateFilters, type IssueRelationship, type IssueStateFilter } from '#common/providers/search-criteria.ts'
import { installationBaseUrlForItem } from '#common/providers/addresses/item-installation.ts'
import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import { repositoryKey, type NamedRepository } from '../scope/repository-key.ts'
import { daysBefore, windowDayCounts } from './time-window.ts'

export type IssueRelationshipPreset = 'unassigned' | 'assigned-to-anyone' | 'mine' | 'all-visible'
export type IssueSearchRequest = SearchRequest<IssueCriteria> & { criteria: IssueCriteria }
export type IssueCountScope = CountScope<IssueCriteria> & { criteria: IssueCriteria }

/**
 * The relationships that make an issue the person's own. `unassigned` and `any-assignee` are
 * relationships too, but they concern nobody in particular, so `isOwnIssueSearch` is false for
 * them.
 */
const personalRelationships: readonly IssueRelationship[] = ['assigned', 'authored', 'mentioned']

const presetRelationships: Record<IssueRelationshipPreset, readonly IssueRelationship[]> = {
  unassigned: ['unassigned'],
  'assigned-to-anyone': ['any-assignee'],
  mine: personalRelationships,
  'all-visible': [],
}

/** The criteria that stand for a preset, for issues that changed within so many days. */
export function issueCriteriaForPreset(
  preset: IssueRelationshipPreset,
  { now, windowDays }: { now: number; windowDays: number },
): IssueCriteria {
  // Copied, so that whoever changes the criteria does not change the shared table of presets.
  const relationships = [...presetRelationships[preset]]
  // For `all-visible` the property is left out instead of being set to an empty list.
  return { ...(relationships.length > 0 && { relationships }), updatedAfter: daysBefore(now, windowDays) }
}

/** Whether only issues that concern the person can match. */
export const isOwnIssueSearch = ({ relationships = [] }: IssueCriteria): boolean =>
  relationships.some((name) => personalRelationships.includes(name))

/** `mine` is what a provider offers of the person's relationships to an issue. */
export function issuePresetOf(
  { relationships = [] }: IssueCriteria,
  capabilities: IssueCapabilities,
): 'mine' | 'all' | 'custom' {
  if (relationships.length === 0) return 'all'
  // Measured against what the provider offers, not against all three names. If it offers only
  // `assigned` and `authored`, those two together are `mine`, while `assigned` alone is `custom`.
  const own = personalRelationships.filter((name) => capabilities.relationships.includes(name))
  // Equal length and containment together compare the lists as sets, so their order is irrelevant.
  // A name given twice ends as `custom`, because the distinct names are then fewer than the
  // length.
  const isOwn = own.length === relationships.length && own.every((name) => relationships.includes(name))
  return isOwn ? 'mine' : 'custom'
}

/**
 * Reads the offered relationships as if they were criteria: one personal relationship among them
 * is enough.
 */
export const offersOwnIssues = ({ relationships }: IssueCapabilities): boolean => isOwnIssueSearch({ relationships })

/** What a provider can express of the criteria. */
export function fitIssueCriteria(criteria: IssueCriteria, capabilities: IssueCapabilities): IssueCriteria {
  const { createdAfter, labels, milestone, state, text, updatedAfter, withoutLinkedPullRequest } = criteria
  // Relationships are kept or dropped one by one, whereas the other criteria stand or fall with a
  // single capability. If none is left, the property is omitted, and `issuePresetOf` then reads
  // the result as `all`.
  const relationships = criteria.relationships?.filter((name) => capabilities.relationships.includes(name))
  return {
    ...(relationships?.length && { relationships }),
    ...(text && capabilities.text && { text }),
    ...(state && capabilities.states && { state }),
    ...(labels?.length && capabilities.labels && { labels }),
    ...(milestone && capabilities.milestone && { milestone }),
    ...(updatedAfter && capabilities.updatedAfter && { updatedAfter }),
    ...(createdAfter && capabilities.createdAfter && { createdAfter }),
    ...(withoutLinkedPullRequest && capabilities.withoutLinkedPullRequest && { withoutLinkedPullRequest }),
  }
}

/** Names the criteria, alike for all that ask for the same. */
export const issueCriteriaKey = (criteria: IssueCriteria): string => {
  // No state means `open` here, so criteria without a state and criteria with `open` get the same
  // key. `issueSearchKeyParts` uses the same default; the two have to change together.
  const { relationships = [], state = 'open', labels = [], milestone = '' } = criteria
  const { updatedAfter = '', createdAfter = '', withoutLinkedPullRequest, includeArchived } = criteria
  // Sorting makes copies and leaves the criteria as they are. The comparisons with true let a
  // missing flag and a false one give the same key.
  return JSON.stringify({
    relationships: relationships.toSorted(),
    state,
    labels: labels.toSorted(),
    milestone,
    updatedAfter,
    createdAfter,
    withoutLinkedPullRequest: withoutLinkedPullRequest === true,
    includeArchived: includeArchived === true,
  })
}

/** One thing that a filter can be set to. Null takes the filter away. */
export type IssueFilterOption =
  | { dimension: 'state'; state: IssueStateFilter }
  | { dimension: 'window'; days: number | null }
  | { dimension: 'relationship'; relationship: IssueRelationship | null }
  | { dimension: 'label'; name: string }

/** Under which its count stands. */
export function issueOptionKey(option: IssueFilterOption): string {
  // Relies on each kind of option having exactly one property besides `dimension`. Thirty days
  // give `window:30`, a lifted window gives `window:null`, and a label named bug gives
  // `label:bug`.
  const { dimension, ...value } = option
  return `${dimension}:${String(Object.values(value)[0])}`
}

/**
 * Offers a dimension only if the provider can filter by it, and nothing while the capabilities are
 * unknown. Windows and relationships end with null, which lifts the filter. The order matters to
 * `issueOptionCountScopes`: it stops at a limit, so the labels, which come last, are the first to
 * go without a count.
 */
export function issueFilterOptions(
  capabilities: IssueCapabilities | undefined,
  availableLabels: readonly string[],
): IssueFilterOption[] {
  if (!capabilities) return []
  const { labels, relationships, states, updatedAfter } = capabilities
  return [
    ...(states ? issueStateFilters.map((state) => ({ dimension: 'state', state }) as const) : []),
    ...(updatedAfter ? [...windowDayCounts, null].map((days) => ({ dimension: 'window', days }) as const) : []),
    ...(relationships.length > 0
      ? [...relationships, null].map((relationship) => ({ dimension: 'relationship', relationship }) as const)
      : []),
    ...(labels ? availableLabels.map((name) => ({ dimension: 'label', name }) as const) : []),
  ]
}

/**
 * Gives new criteria and leaves the old ones untouched. State, window and relationship replace
 * what was set, while a label is added to those already there.
 */
export function applyIssueFilterOption(criteria: IssueCriteria, option: IssueFilterOption, now: number): IssueCriteria {
  const { labels = [] } = criteria
  switch (option.dimension) {
    case 'state':
      return { ...criteria, state: option.state }
    case 'window': {
      // Null takes the property out altogether instead of leaving it there as undefined.
      const { updatedAfter: _window, ...unbounded } = criteria
      return option.days === null ? unbounded : { ...criteria, updatedAfter: daysBefore(now, option.days) }
    }
    case 'relationship': {
      const { relationships: _before, ...everybodys } = criteria
      // One relationship takes the place of however many there were, so criteria for `mine` become
      // criteria for just the chosen one.
      return option.relationship === null ? everybodys : { ...criteria, relationships: [option.relationship] }
    }
    case 'label':
      // A label that is already set changes nothing, so its count is that of the current criteria.
      return labels.includes(option.name) ? criteria : { ...criteria, labels: [...labels, option.name] }
  }
}

const mostCountScopes = 25

/** A host counts nothing that would be all of its issues. */
const canBeCounted = ({ repos, org, criteria }: IssueCountScope): boolean =>
  Boolean(repos?.length || org || isOwnIssueSearch(criteria))

/** What to count so that each option can say how many issues it would leave. */
export function issueOptionCountScopes(
  { repos, installation, org, criteria = {} }: SearchScope<IssueCriteria>,
  options: readonly IssueFilterOption[],
  now: number,
  limit = mostCountScopes,
): IssueCountScope[] {
  // The limit applies to the scopes kept, not to the options looked at: options that are skipped
  // below do not use it up.
  const scopes: IssueCountScope[] = []
  for (const option of options) {
    if (scopes.length === limit) break
    // With the three relationships of `mine` set, a state option still leaves three and is
    // skipped, while the option for `assigned` leaves one and can be counted.
    const applied = applyIssueFilterOption(criteria, option, now)
    // Each relationship is a search of its own, and an issue would be counted for every one that it matches.
    if ((applied.relationships?.length ?? 0) > 1) continue
    const scope = {
      key: issueOptionKey(option),
      ...(repos?.length && { repos }),
      ...(installation && { installation }),
      ...(org && { org }),
      criteria: applied,
    }
    // Without repositories or an organization, only options that leave a personal relationship in
    // the criteria pass. Lifting the relationship is then not counted.
    if (canBeCounted(scope)) scopes.push(scope)
  }
  return scopes
}

interface IssueSelection {
  providerId: ProviderId
  repos: readonly NamedRepository[]
  /**
   * The criteria as chosen, which may go beyond the capabilities; they are fitted only when the
   * request is made.
   */
  criteria: IssueCriteria
  capabilities: IssueCapabilities
}

/** What finds these issues in the chosen repositories, or anywhere. */
export const issueSearchRequest = (selection: IssueSelection): IssueSearchRequest => {
  // An empty choice of repositories means anywhere, so `repos` is then left out of the request.
  const { providerId, repos, criteria, capabilities } = selection
  return {
    providerId,
    ...(repos.length > 0 && { repos: [...repos] }),
    criteria: fitIssueCriteria(criteria, capabilities),
  }
}

/** What tells one search from another in the cache. */
export function issueSearchKeyParts({ providerId, repos = [], org, installation, criteria }: IssueSearchRequest) {
  const { relationships = [], text = '', state = 'open', labels = [], milestone = '' } = criteria
  const { updatedAfter = '', createdAfter = '', withoutLinkedPullRequest, includeArchived } = criteria
  // Reduced to keys so that the repositories can be sorted, and the order in which they were
  // chosen does not make another cache entry.
  const repoKeys = repos.map(({ owner = '', name, installation: host }) =>
    repositoryKey({ owner, name, ...(host && { installation: host }) }),
  )
  // The installation takes a position only if there is one. The list of relationships that follows
  // is an array and not a string, which keeps the two forms apart.
  return [
    providerId,
    repoKeys.toSorted(),
    org ?? '',
    ...(installation ? [installation] : []),
    relationships.toSorted(),
    text,
    state,
    labels.toSorted(),
    milestone,
    updatedAfter,
    createdAfter,
    withoutLinkedPullRequest === true,
    includeArchived === true,
  ]
}

interface PlacedItem {
  providerId: ProviderId
  owner?: string | undefined
  project?: string | undefined
  repo?: string | undefined
  url: string
  baseUrl?: string
}

export interface ListedRepository extends NamedRepository {
  providerId: ProviderId
  /**
   * The address of the first item found in the repository, not that of the repository itself.
   */
  url: string
  host?: string
}

/** The repositories of items that a list of repositories lacks. */
export function itemRepositories(
  items: readonly PlacedItem[],
  listed: readonly NamedRepository[] = [],
): ListedRepository[] {
  // Starts with the listed repositories and grows with those found, so each repository comes out
  // once, described by its first item.
  const known = new Set(listed.map(repositoryKey))
  return items.flatMap(({ providerId, owner, project, repo, url, baseUrl }) => {
    // An item that does not tell both owner and repository cannot be placed and adds nothing.
    if (!owner || !repo) return []
    const location = { url, ...(baseUrl && { baseUrl }) }
    // Only self-hosted providers have an installation, which is worked out from the item's
    // address. It has to be known before the key is built, because it is part of what the key is
    // made from.
    const installation = isSelfHostedProvider(providerId)
      ? installationBaseUrlForItem(providerId, location, [])
      : undefined
    const named = { owner: joinOwnerAndProject(owner, project), name: repo, ...(installation && { installation }) }
    const key = repositoryKey(named)
    if (known.has(key)) return []
    known.add(key)
    const host = parseWebUrl(url)?.host
    return { ...named, providerId, url, ...(host && { host }) }
  })
}

/** A repository as its provider lists it. */
export const namedRepository = ({ providerId, owner, project, repo, baseUrl }: ProviderRepo): NamedRepository => ({
  owner: joinOwnerAndProject(owner, project),
  name: repo,
  ...(isSelfHostedProvider(providerId) && baseUrl && { installation: baseUrl }),
})
