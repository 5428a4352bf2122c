/** One vocabulary for searching and listing on every git host and tracker, and what each of them can express of it. */

/** The last two divide a scope by assignment; they say nothing about the current user. */
export type IssueRelationship = 'assigned' | 'authored' | 'mentioned' | 'any-assignee' | 'unassigned'
export type PullRequestRelationship = 'author' | 'assignee' | 'review-requested' | 'reviewed-by' | 'mention'

/** How the current user must be concerned for an item to be in a plain list. */
export type IssueFilter = 'author' | 'assignee' | 'mention'
export type PullRequestFilter = PullRequestRelationship

export const issueStateFilters = ['open', 'closed', 'all'] as const
export type IssueStateFilter = (typeof issueStateFilters)[number]
export type PullRequestStateFilter = 'open' | 'closed' | 'merged' | 'all'

export type SortDirection = 'asc' | 'desc'
export type IssueSortField =
  | 'created'
  | 'updated'
  | 'closed'
  | 'title'
  | 'comments'
  | 'reactions'
  | 'priority'
  | 'dueDate'
export type IssueSort = `${IssueSortField}:${SortDirection}`
export type PullRequestSort = `${'created' | 'updated'}:${SortDirection}`

export const defaultSort = 'updated:desc'

export interface IssueSearchCriteria {
  relationships?: IssueRelationship[]
  text?: string
  labels?: string[]
  milestone?: string
  /** A day or a moment in ISO 8601, as is `createdAfter`. */
  updatedAfter?: string
  createdAfter?: string
  withoutLinkedPullRequest?: boolean
  includeArchived?: boolean
  state?: IssueStateFilter
  sort?: IssueSort
}

export interface PullRequestSearchCriteria {
  relationships?: PullRequestRelationship[]
  states?: PullRequestStateFilter[]
  text?: string
  updatedAfter?: string
  createdAfter?: string
  includeArchived?: boolean
  draft?: boolean
  sort?: PullRequestSort
}

export interface IssueSearchCapabilities {
  relationships: IssueRelationship[]
  text: boolean
  labels: boolean
  milestone: boolean
  updatedAfter: boolean
  createdAfter: boolean
  withoutLinkedPullRequest: boolean
  /** Whether a state other than `open` can be asked for. */
  states: boolean
  sorts: IssueSort[]
}

export interface PullRequestSearchCapabilities {
  /** Empty for a provider without a filtered search. */
  relationships: PullRequestRelationship[]
  states: PullRequestStateFilter[]
  text: boolean
  updatedAfter: boolean
  createdAfter: boolean
  includeArchived: boolean
  draft: boolean
  repositoryScope: boolean
  organizationScope: boolean
  sorts: PullRequestSort[]
}

/** A repository as a host names it. `project` is for Azure DevOps, `id` for hosts that read by it. */
export interface RepositoryInput {
  namespace: string
  name: string
  project?: string
  id?: string
}

/** The repositories of a read: by name, or by the host's own ids. */
export type RepositoriesInput = RepositoryInput[] | (string | number)[]

export const isRepositoryList = (repos: RepositoriesInput): repos is RepositoryInput[] =>
  repos.every((repo) => typeof repo === 'object')
