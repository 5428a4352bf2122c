/** What pages, tasks and tools ask of the provider service. */
import type { ProviderId } from './provider-ids.ts'
import type { IssueSearchCriteria, IssueStateFilter, PullRequestStateFilter } from './search-criteria.ts'

export interface PagingRequest {
  /** The page, from 1. */
  page?: number
  /** The cursor that came with the page before. */
  cursor?: string
  forceSync?: boolean
}

/** Narrows a list to one provider, and within it to a repository or a project. */
export interface ProviderFilter {
  providerId: ProviderId
  org?: string
  repo?: string
  project?: string
  linearProjectIds?: string[]
  installation?: string
}

export interface IssueListRequest extends PagingRequest {
  filter?: ProviderFilter
  /** Only with a filter, as is `state`. */
  includeAllAssignees?: boolean
  state?: IssueStateFilter
}

/** `repository`: everybody's pull requests there, and not only those that concern the person. */
export type PullRequestVisibility = 'mine' | 'repository'

export interface PullRequestListRequest extends PagingRequest {
  filter?: ProviderFilter
  state?: PullRequestStateFilter
  visibility?: PullRequestVisibility
}

export type IssueCriteria = Omit<IssueSearchCriteria, 'sort'>

export const pullRequestRelationshipNames = [
  'authored',
  'assigned',
  'review-requested',
  'reviewed',
  'mentioned',
] as const
export type PullRequestRelationshipName = (typeof pullRequestRelationshipNames)[number]

export interface PullRequestCriteria {
  relationships?: PullRequestRelationshipName[]
  text?: string
  states?: PullRequestStateFilter[]
  updatedAfter?: string
  createdAfter?: string
  draft?: boolean
  includeArchived?: boolean
}

/** Named by `owner` or by `namespace`. On Azure DevOps either holds the organization, a slash and the project. */
export interface SearchRepository {
  owner?: string
  namespace?: string
  name: string
  installation?: string
}

export interface SearchScope<Criteria> {
  repos?: SearchRepository[]
  org?: string
  installation?: string
  criteria?: Criteria
}

export interface SearchRequest<Criteria> extends SearchScope<Criteria> {
  providerId: ProviderId
}

export interface SearchOptions<Criteria> extends PagingRequest {
  request: SearchRequest<Criteria>
  itemsPerPage?: number
}

export interface CountScope<Criteria> extends SearchScope<Criteria> {
  key: string
}

export interface CountRequest<Criteria> {
  providerId: ProviderId
  scopes: CountScope<Criteria>[]
}

export interface RepositoryListRequest {
  updatedWithinDays?: number
  /** `owner/name` of repositories that are listed however busy they are. */
  includeRepos?: string[]
}

export interface IssueLookup {
  providerId: ProviderId
  identifier: string
  org?: string
  repo?: string
  project?: string
  /** A host, an origin or the issue's whole address. */
  host?: string
  state?: IssueStateFilter
}

export interface PullRequestLookup {
  providerId: ProviderId
  url: string
  state?: PullRequestStateFilter
  visibility?: PullRequestVisibility
  org?: string
  repo?: string
  project?: string
}
