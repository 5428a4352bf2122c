import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { IssueCapabilities, PullRequestCapabilities } from '#common/providers/read-answers.ts'
import type { PullRequestVisibility } from '#common/providers/read-requests.ts'
import { isOwnIssueSearch, type IssueSearchRequest } from '../criteria/issue-criteria.ts'
import { ownPullRequestRelationships, type PullRequestSearchRequest } from '../criteria/pull-request-criteria.ts'
import type { NamedRepository } from '../scope/repository-key.ts'

/** Hosts refuse longer ones. */
const longestSearchText = 256

/** A text that hosts can search for. An address is looked up instead. */
export function normalizeSearchText(text: string): string | undefined {
  const normal = text.trim().replace(/\s+/g, ' ')
  const isSearchable = /[\p{L}\p{N}]/u.test(normal) && normal.length <= longestSearchText && !parseWebUrl(normal)
  return isSearchable ? normal : undefined
}

interface TextSearch<Capabilities> {
  text: string
  providerId: ProviderId
  capabilities: Capabilities
  /** `mine` finds what concerns the person, `repository` all that lies in `repos`. */
  visibility: PullRequestVisibility
  repos: readonly NamedRepository[]
}

type Attempt<Request> = { request: Request } | { unsupported: string }

const unsearchable = { unsupported: 'the text is empty, a URL, or unsearchable' }
const withoutRepositories = { unsupported: 'the active repository scope has no searchable owner/name' }

/** What finds open pull requests by a text, or why the provider can't. Then its listed rows are looked through. */
export function buildTextSearchRequest(search: TextSearch<PullRequestCapabilities>): Attempt<PullRequestSearchRequest> {
  const { providerId, capabilities, visibility, repos } = search
  const text = normalizeSearchText(search.text)
  if (!text || !capabilities.text) return unsearchable
  const isOfRepositories = visibility === 'repository'
  if (isOfRepositories && repos.length === 0) return withoutRepositories
  if (!capabilities.states.includes('open')) {
    return { unsupported: 'the provider cannot express the open state set' }
  }
  if (repos.length > 0 && !capabilities.repositoryScope) {
    return { unsupported: 'the provider cannot express a repository scope' }
  }
  const relationships = isOfRepositories ? [] : [...ownPullRequestRelationships]
  if (!relationships.every((name) => capabilities.relationships.includes(name))) {
    return { unsupported: 'the provider cannot express the visible relationship set' }
  }
  const criteria = { ...(relationships.length > 0 && { relationships }), states: ['open' as const], text }
  return { request: { providerId, ...(repos.length > 0 && { repos: [...repos] }), criteria } }
}

/** The same for open issues. */
export function buildIssueTextSearch(search: TextSearch<IssueCapabilities>): Attempt<IssueSearchRequest> {
  const { providerId, capabilities, visibility, repos } = search
  const text = normalizeSearchText(search.text)
  if (!text || !capabilities.text) return unsearchable
  if (visibility === 'repository') {
    return repos.length > 0 ? { request: { providerId, repos: [...repos], criteria: { text } } } : withoutRepositories
  }
  const relationships = capabilities.relationships.filter((name) => isOwnIssueSearch({ relationships: [name] }))
  if (relationships.length === 0) return { unsupported: 'the provider cannot express the visible relationship set' }
  return { request: { providerId, criteria: { relationships, text } } }
}
