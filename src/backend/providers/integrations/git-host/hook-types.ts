/** Types of what the hooks of a git host's integration take and answer. */
import type { Issue } from '#common/providers/models/issue.ts'
import type { Account, ItemAccount, ProviderReference, ReadProjection } from '#common/providers/models/item-parts.ts'
import type { MergeQueueEntry, PullRequest, PullRequestState } from '#common/providers/models/pull-request.ts'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import type { ProviderIssueRecord, ProviderRepositoryRecord } from '#common/providers/provider-records.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import type {
  IssueFilter,
  IssueSearchCriteria,
  IssueSort,
  IssueStateFilter,
  PullRequestFilter,
  PullRequestSearchCriteria,
  PullRequestStateFilter,
  RepositoriesInput,
  RepositoryInput,
} from '#common/providers/search-criteria.ts'
import type { PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import type { SharedParts } from './pull-request-mapper.ts'

export interface RepositoryCoordinate {
  owner: string
  repo: string
  /** The project; for Azure DevOps only. */
  project?: string
}

export interface ItemCoordinate extends RepositoryCoordinate {
  number: number
}

export interface BranchCoordinate extends RepositoryCoordinate {
  branch: string
  /** The owner of the fork in which the branch lies. */
  headOwner?: string
}

export interface CheckLogItem extends RepositoryCoordinate {
  checkRunId: string
}

export interface ActivityItem extends ItemCoordinate {
  cursor?: string
}

export interface ResolvedCoordinates<Coordinate extends RepositoryCoordinate> {
  /** The coordinate to send to the host for each item of the request. */
  coordinates: Coordinate[]
  /** True where it is still unknown in which place the repository lies, so that an empty answer proves nothing. */
  unsettled?: boolean[]
}

/** One settled item per coordinate, in the same order; undefined when the host can't do this read. */
export type BatchAnswer<Value> = Promise<SettledItem<Value>[] | undefined>

export type ListAnswer<Item> = Promise<PagedResult<Item> | undefined>

export type CommitAuthor = Omit<Account, 'id'> & { id?: string }

export interface PullRequestBatchOptions {
  currentAccount?: ItemAccount
  mergeQueue?: boolean
  checkRuns?: boolean
  checkRunsRequired?: boolean
}

export interface BranchBatchOptions {
  limit: number
  currentAccount?: ItemAccount
}

export interface PullRequestEtagOptions {
  etagIncludes?: readonly ('mergeable' | 'reviewDecision' | 'checks')[]
  mergeQueue?: boolean
  checkRuns?: boolean
}

export interface IssueEtagOptions {
  etagIncludes?: readonly 'reactions'[]
}

export interface BranchLookupOptions {
  include?: PullRequestState[]
  avatarSize?: number
}

export interface DefaultBranch {
  provider: ProviderReference
  name: string
}

export interface RepositoryMetadata {
  provider: ProviderReference
  owner: string
  name: string
  project?: string
  isFork: boolean
  parent?: { owner: string; name: string; project?: string }
}

export interface RepositoryReference {
  connectionId?: string
  owner: string
  name: string
  project?: string
  /** The path before the collection on an Azure DevOps Server. */
  virtualDirectory?: string
}

/** A repository. `readAt` is the place where it was found, if the host had to look for it. */
export type RepositoryInfo = ProviderRepositoryRecord & { readAt?: { owner: string; name: string; project?: string } }

export interface ProviderOrganization {
  id: string
  providerId: IntegrationId
  name: string
  url?: string
}

export interface ProviderProject extends ProviderOrganization {
  /** The name of the project's organization, site or workspace. */
  org: string
}

/** The repositories of a read, or an organization whose repositories are read. */
export type RepositoryScope = RepositoriesInput | { org: string; project?: string }

export interface RepositoryListOptions {
  project?: string
  cursor?: string
}

export interface PullRequestListOptions {
  /** The states to list; only open pull requests when absent. */
  state?: PullRequestStateFilter | PullRequestStateFilter[]
  /**
   * The relationships, of which one is enough. Without them, a list of the whole account contains all pull requests
   * that concern the user, and that of a repository all that it has.
   */
  filters?: readonly PullRequestFilter[]
  cursor?: string
  pageSize?: number
  /** How much of each row is needed. `account-summary` may leave the reviews out. */
  projection: ReadProjection
  /** Parts that the rows on all pages of one list share. */
  shared?: SharedParts
  signal?: AbortSignal
}

export interface IssueListOptions {
  state?: IssueStateFilter
  /** The relationships, of which one is enough. Without them, the list contains every issue of the repositories. */
  filters?: readonly IssueFilter[]
  /** Whether the filter `assignee` accepts issues that are assigned to anybody. */
  includeAllAssignees?: boolean
  sort?: IssueSort
  cursor?: string
  pageSize?: number
  signal?: AbortSignal
}

/**
 * A page of issues. `viewers` holds the current user for the issue at the same position; null where that could not be
 * found out.
 */
export type RepositoryIssuesPage = PagedResult<ProviderIssueRecord> & { viewers?: (ItemAccount | null | undefined)[] }

export interface SearchScope<Criteria> {
  repos?: RepositoryInput[]
  org?: string
  criteria?: Criteria
}

export interface IssuePageQuery extends SearchScope<IssueSearchCriteria> {
  cursor?: string
  pageSize?: number
}

export interface PullRequestPageQuery extends SearchScope<PullRequestSearchCriteria> {
  cursor?: string
  pageSize?: number
  /** Whether rows without reviews and checks are enough. */
  summary?: boolean
  mergeQueue?: boolean
}

export interface SearchPage<Item> {
  values: Item[]
  hasMore: boolean
  /** The cursor in any form. The read layer only passes it back. */
  cursor?: string
  /** The page's number, if the cursor tells it. */
  page?: number
  /** Whether there are matching rows that no page will contain. */
  truncated?: boolean
  totalCount?: number
  /** The most rows that the host serves for one search. */
  providerLimit?: number
  metadata?: ProviderReadMetadata
}

export type IssueSearchPage = SearchPage<Issue>
export type PullRequestSearchPage = SearchPage<PullRequest>

export interface SearchCount {
  /** The number of matches; absent when the host only says that there are too many to count. */
  count?: number
  providerLimit?: number
  /** Whether there are more matches than the host serves. By default, whether `count` is above `providerLimit`. */
  exceedsProviderLimit?: boolean
}

export type MergeQueueAnswer =
  | { status: 'queued'; entry?: MergeQueueEntry }
  | { status: 'dequeued' }
  | { status: 'failed'; reason: string; message?: string }

/** Runs one of several requests, unless an earlier one has shown that all of them would fail. */
export type FanOutGate = <T>(operation: () => Promise<T>, trips?: (error: unknown) => boolean) => Promise<T>

/** The parts of a pull request's address. */
export interface PullRequestUrlMatch {
  ownerAndRepo: string
  prNumber: string
  provider: IntegrationId
}
