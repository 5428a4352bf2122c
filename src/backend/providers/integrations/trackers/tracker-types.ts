import type { Issue } from '#common/providers/models/issue.ts'
import type { ResourceDescriptor } from '#common/providers/models/item-parts.ts'
import type { CollectionScope, ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import type { IssueFilter, IssueSort, IssueStateFilter } from '#common/providers/search-criteria.ts'

/** A Jira site, a Linear workspace or a Trello board. */
export interface TrackerResource extends ResourceDescriptor {
  /** The address at which people open it. */
  url: string
}

/** A Jira project, a Linear team or a Trello board. */
export interface TrackerProject extends ResourceDescriptor {
  resourceId: string
  resourceName: string
  resourceUrl: string
  url: string
}

export interface Discovered<Item> {
  values: Item[]
  metadata?: ProviderReadMetadata
}

/**
 * Sites and projects of a session. They may be used only while the session's discovery generation is still
 * `generation`.
 */
export interface DiscoverySnapshot {
  /** The sites or workspaces; absent when they could not be found out. */
  resources?: TrackerResource[]
  projects?: Discovered<TrackerProject>
  generation: number
  sessionId: string
  sessionCloud: boolean
}

export interface TrackerIssueTarget {
  resourceId: string
  /** The issue's key, number or identifier on that resource. */
  identifier: string
  resourceUrl?: string
}

export interface ProjectIssueOptions {
  state?: IssueStateFilter
  sort?: IssueSort
  /** The user; set to read only issues that concern them. */
  user?: string
  userId?: string
  filters?: readonly IssueFilter[]
  /** The ids of Linear's workspace projects. */
  linearProjects?: string[]
}

export interface ProjectRequest {
  project: TrackerProject
  options: ProjectIssueOptions
}

export interface TruncatedIssueRead extends Discovered<Issue> {
  truncated: boolean
  scope?: CollectionScope
  /** How the caller can get the rest. `narrow-scope`: the read stopped at its limit of pages. */
  recovery?: 'none' | 'narrow-scope'
}

/** The states to request from a tracker. */
export const toIssueStates = (state: IssueStateFilter = 'open'): ('open' | 'closed')[] =>
  state === 'all' ? ['open', 'closed'] : [state]

export const isComplete = (metadata: ProviderReadMetadata | undefined): boolean =>
  metadata === undefined || metadata.completeness === 'complete'

/**
 * Makes the result of reading all pages. A read that was cut short says so in its metadata, if that doesn't already.
 */
export const toDiscovered = <Item>({
  values,
  truncated,
  metadata,
}: Discovered<Item> & { truncated?: boolean }): Discovered<Item> => ({
  values,
  metadata: truncated && isComplete(metadata) ? { completeness: 'partial' } : metadata,
})
