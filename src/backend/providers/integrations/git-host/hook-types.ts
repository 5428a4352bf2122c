/** What the hooks of a git host's integration take and answer. */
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
  /** Azure DevOps only. */
  project?: string
}

export interface ItemCoordinate extends RepositoryCoordinate {
  number: number
}

export interface BranchCoordinate extends RepositoryCoordinate {
  branch: string
  /** The owner of the fork that the branch lives in. */
  headOwner?: string
}

export interface CheckLogItem extends RepositoryCoordinate {
  checkRunId: string
}

export interface ActivityItem extends ItemCoordinate {
  cursor?: string
}

export interface ResolvedCoordinates<Coordinate extends RepositoryCoordinate> {
  /** What is sent to the host for each item of the request. */
  coordinates: Coordinate[]
  /** True where it is still unknown where the repository lives, so that an empty answer proves nothing. */
  unsettled?: boolean[]
}

/** One settled item per coordinate, in order; nothing when the read does not apply. */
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

/** `readAt` is where the repository was asked for, when the host had to find that out first. */
export type RepositoryInfo = ProviderRepositoryRecord & { readAt?: { owner: string; name: string; project?: string } }

export interface ProviderOrganization {
  id: string
  providerId: IntegrationId
  name: string
  url?: string
}

export interface ProviderProject extends ProviderOrganization {
  /** The name of its organization, site or workspace. */
  org: string
}

/** The repositories of a read, or the organization whose repositories they are. */
export type RepositoryScope = RepositoriesInput | { org: string; project?: string }

export interface RepositoryListOptions {
  project?: string
  cursor?: string
}

export interface PullRequestListOptions {
  /** Open ones when absent. */
  state?: PullRequestStateFilter | PullRequestStateFilter[]
  /** Any of these. Without them an account-wide list has all that concern the user, a repository's list all it holds. */
  filters?: readonly PullRequestFilter[]
  cursor?: string
  pageSize?: number
  /** `account-summary` may leave the reviews out. */
  projection: ReadProjection
  /** What the rows of all pages of one list have in common. */
  shared?: SharedParts
  signal?: AbortSignal
}

export interface IssueListOptions {
  state?: IssueStateFilter
  /** Any of these. Without them the list has every issue of the repositories. */
  filters?: readonly IssueFilter[]
  /** Lifts the filter `assignee`: anybody's issues count. */
  includeAllAssignees?: boolean
  sort?: IssueSort
  cursor?: string
  pageSize?: number
  signal?: AbortSignal
}

/** `viewers` holds the current user for the issue at the same position; null where it could not be told. */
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
  /** Rows without reviews and checks will do. */
  summary?: boolean
  mergeQueue?: boolean
}

export interface SearchPage<Item> {
  values: Item[]
  hasMore: boolean
  /** Of any form; the read layer hands it back unread. */
  cursor?: string
  /** Its number, where the cursor tells it. */
  page?: number
  /** Rows match that no page will bring. */
  truncated?: boolean
  totalCount?: number
  /** The most rows that the host serves for one search. */
  providerLimit?: number
  metadata?: ProviderReadMetadata
}

export type IssueSearchPage = SearchPage<Issue>
export type PullRequestSearchPage = SearchPage<PullRequest>

export interface SearchCount {
  /** Absent when the host only says that there are too many to count. */
  count?: number
  providerLimit?: number
  /** By default, whether `count` is above `providerLimit`. */
  exceedsProviderLimit?: boolean
}

export type MergeQueueAnswer =
  | { status: 'queued'; entry?: MergeQueueEntry }
  | { status: 'dequeued' }
  | { status: 'failed'; reason: string; message?: string }

/** Runs one request of a fan-out, unless an earlier one has shown that all of them would fail. */
export type FanOutGate = <T>(operation: () => Promise<T>, trips?: (error: unknown) => boolean) => Promise<T>

/** What the address of a pull request's page says. */
export interface PullRequestUrlMatch {
  ownerAndRepo: string
  prNumber: string
  provider: IntegrationId
}
