import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { IssueCapabilities, PullRequestCapabilities } from '#common/providers/read-answers.ts'
import type { PullRequestVisibility } from '#common/providers/read-requests.ts'
import { isOwnIssueSearch, type IssueSearchRequest } from '../criteria/issue-criteria.ts'
import { ownPullRequestRelationships, type PullRequestSearchRequest } from '../criteria/pull-request-criteria.ts'
import type { NamedRepository } from '../scope/repository-key.ts'

/** In characters. Hosts refuse longer ones. */
export const longestSearchText = 256

/** What a list of closed pull requests holds. Hosts that know no merged state count merged ones as closed. */
export const closedStates = ['closed', 'merged'] as const
export type OpenOrClosed = 'open' | 'closed'

const withSingleSpaces = (text: string) => text.trim().replace(/\s+/g, ' ')

export const isTooLongToSearch = (text: string): boolean => withSingleSpaces(text).length > longestSearchText

/** A text that hosts can search for. An address is looked up instead. */
export function normalizeSearchText(text: string): string | undefined {
  const normal = withSingleSpaces(text)
  const isSearchable = /[\p{L}\p{N}]/u.test(normal) && !isTooLongToSearch(normal) && !parseWebUrl(normal)
  return isSearchable ? normal : undefined
}

interface TextSearch<Capabilities> {
  text: string
  providerId: ProviderId
  capabilities: Capabilities
  /** `mine` finds what concerns the person, `repository` all that lies in `repos`. */
  visibility: PullRequestVisibility
  /** The provider's repositories to search in; none to search everywhere. */
  repos: readonly NamedRepository[]
  /** The person has chosen repositories, if perhaps none of this provider. */
  requireRepoScope: boolean
}

type Attempt<Request> = { request: Request } | { unsupported: string }

const unsearchable = { unsupported: 'the text is empty, a URL, or unsearchable' }
const withoutRepositories = { unsupported: 'the active repository scope has no searchable owner/name' }
const withoutScope = { unsupported: 'repository visibility requires a repository or organization scope' }

/** What finds pull requests by a text, or why the provider can't. Then its listed rows are looked through. */
export function buildTextSearchRequest(
  search: TextSearch<PullRequestCapabilities> & { state?: OpenOrClosed },
): Attempt<PullRequestSearchRequest> {
  const { providerId, capabilities, visibility, repos, requireRepoScope, state = 'open' } = search
  const text = normalizeSearchText(search.text)
  if (!text || !capabilities.text) return unsearchable
  if (requireRepoScope && repos.length === 0) return withoutRepositories
  const states = state === 'closed' ? [...closedStates] : ['open' as const]
  if (!states.every((name) => capabilities.states.includes(name))) {
    return { unsupported: `the provider cannot express the ${state} state set` }
  }
  const isOfRepositories = visibility === 'repository'
  if (isOfRepositories && repos.length === 0) return withoutScope
  if (repos.length > 0 && !capabilities.repositoryScope) {
    return { unsupported: 'the provider cannot express a repository scope' }
  }
  const relationships = isOfRepositories ? [] : [...ownPullRequestRelationships]
  if (!relationships.every((name) => capabilities.relationships.includes(name))) {
    return { unsupported: 'the provider cannot express the visible relationship set' }
  }
  const criteria = { ...(relationships.length > 0 && { relationships }), states, text }
  return { request: { providerId, ...(repos.length > 0 && { repos: [...repos] }), criteria } }
}

/** Builds the search for open issues. */
export function buildIssueTextSearch(search: TextSearch<IssueCapabilities>): Attempt<IssueSearchRequest> {
  const { providerId, capabilities, visibility, repos, requireRepoScope } = search
  const text = normalizeSearchText(search.text)
  if (!text || !capabilities.text) return unsearchable
  if (requireRepoScope && repos.length === 0) return withoutRepositories
  const scope = { providerId, ...(repos.length > 0 && { repos: [...repos] }) }
  if (visibility === 'repository') {
    return repos.length > 0 ? { request: { ...scope, criteria: { text } } } : withoutScope
  }
  const relationships = capabilities.relationships.filter((name) => isOwnIssueSearch({ relationships: [name] }))
  if (relationships.length === 0) return { unsupported: 'the provider cannot express the visible relationship set' }
  return { request: { ...scope, criteria: { relationships, text } } }
}
