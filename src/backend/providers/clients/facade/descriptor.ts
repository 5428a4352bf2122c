/*
 * Describes in types what the facade can ask of a provider and what comes back. An operation takes
 * one input object and the request options and, except for merging, answers a page or undefined.
 * The interface of git host operations is joined with that of the trackers, and each integration
 * binds the part it has. The helper types at the end derive inputs and answers from an operation's
 * name, so a signature is written in one place only.
 */
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import type {
  ProviderAccountRecord,
  ProviderIssueRecord,
  ProviderPage,
  ProviderPullRequestRecord,
  ProviderPullRequestState,
  ProviderRepositoryRecord,
} from '#common/providers/provider-records.ts'
import type { MergeMethod } from '#common/providers/pull-request-writes.ts'
import type { IssueSort, IssueStateFilter, RepositoryInput } from '#common/providers/search-criteria.ts'
import type { AzureWorkItemListInput } from '../azure/provider/work-items.ts'
import type { ProviderRequestOptions } from '../core/request.ts'
import type { TrackerOperations } from '../trackers/bindings.ts'
import type { ProviderTableRow } from './table-row.ts'

/**
 * Undefined means that there is no page at all, which differs from a page whose data is null or an
 * empty list.
 */
export type Operation<Input, Data> = (
  input: Input,
  options: ProviderRequestOptions,
) => Promise<ProviderPage<Data> | undefined>

/** The page that the facade requests from an operation. The two sizes are equal. */
export interface PagingInput {
  /**
   * A position is given either as a number or as a cursor, and the type leaves both optional, so
   * an operation must cope with neither.
   */
  page?: number
  cursor?: string
  pageSize?: number
  maxPageSize?: number
}

/**
 * All fields are optional and narrow the list; the repository, user or project to search comes
 * from the type it is combined with.
 */
export interface PullRequestListInput extends PagingInput {
  states?: ProviderPullRequestState[]
  authorLogin?: string
  assigneeLogins?: string[]
  reviewRequestedLogin?: string
  reviewerId?: string
  mentionLogin?: string
  /** A text to search for. */
  query?: string
}

export interface IssueListInput extends PagingInput {
  /**
   * `all` can't be an element, since it names no single state.
   */
  states?: Exclude<IssueStateFilter, 'all'>[]
  sort?: IssueSort
  authorLogin?: string
  assigneeLogins?: string[]
  mentionLogin?: string
}

/**
 * Takes over paging, states and sort, but not the logins of `IssueListInput`: here people are
 * chosen by `scope` or by user name.
 */
export interface CurrentUserIssuesInput extends Pick<IssueListInput, keyof PagingInput | 'states' | 'sort'> {
  scope?: 'assigned_to_me' | 'created_by_me' | 'all'
  assigneeUsername?: string
  authorUsername?: string
}

export type GitLabAssociation = 'assigned' | 'authored' | 'reviewRequested'

/**
 * The pair belongs together, since a project is named within its namespace. Operations for a whole
 * organization take the namespace alone.
 */
export interface AzureProjectInput {
  namespace: string
  project: string
}

/**
 * Carries the identifiers side by side, such as `id` and `number`, so that a host's binding can
 * pick the one its API needs. The head commit is required, while `version` may be missing.
 */
export interface MergePullRequestInput {
  pullRequest: {
    id: string
    number: number
    headRef: { oid: string }
    repository: { id: string; name: string; project: string; owner: { login: string } }
    version?: number
  }
  mergeMethod?: MergeMethod
}

/**
 * Adds the filters and paging to whatever says where to search, so each list operation below
 * states only its own part.
 */
type PullRequests<Input> = Operation<Input & PullRequestListInput, ProviderPullRequestRecord[]>
type Issues<Input> = Operation<Input & IssueListInput, ProviderIssueRecord[]>
type Repositories<Input> = Operation<Input & PagingInput, ProviderRepositoryRecord[]>
type Named = { id: string; name: string }

/** All operations that a git host's API class can offer the facade. Each host binds those that it has. */
export interface GitHostOperations {
  /**
   * The null is inside the page: the host answered, but there is no such record.
   */
  getCurrentUserFn: Operation<object, ProviderAccountRecord | null>
  getCurrentUserForInstanceFn: Operation<{ namespace: string }, ProviderAccountRecord | null>
  getRepoFn: Operation<RepositoryInput, ProviderRepositoryRecord | null>
  getRepoOfProjectFn: Operation<RepositoryInput & AzureProjectInput, ProviderRepositoryRecord | null>
  getReposForCurrentUserFn: Repositories<object>
  getReposForOrgFn: Repositories<{ org: string }>

  getPullRequestForRepoFn: Operation<
    { repo: RepositoryInput; number: number; includeRemoteInfo?: boolean },
    ProviderPullRequestRecord | null
  >
  getPullRequestsForRepoFn: PullRequests<{ repo: RepositoryInput }>
  getPullRequestsForReposFn: PullRequests<{ repos: RepositoryInput[] }>
  getPullRequestsForUserFn: PullRequests<{ username: string }>
  /**
   * Not an `Operation`, because a merge answers no page. Callers learn of success by the promise
   * resolving, and `unknown` keeps them from relying on its value.
   */
  mergePullRequestFn: (input: MergePullRequestInput, options: ProviderRequestOptions) => Promise<unknown>

  /**
   * The number is a text here, unlike that of a pull request, so callers have to convert it.
   */
  getIssueFn: Operation<{ namespace: string; name: string; number: string }, ProviderIssueRecord | null>
  getIssuesForRepoFn: Issues<{ repo: RepositoryInput }>
  /**
   * Repositories may be given as inputs or by id. Both are optional, so the type doesn't rule out
   * a call with neither.
   */
  getIssuesForReposFn: Issues<{ repos?: RepositoryInput[]; repoIds?: (string | number)[] }>
  /**
   * Uses `Operation` directly, as its input already includes the paging.
   */
  getIssuesForCurrentUserFn: Operation<CurrentUserIssuesInput, ProviderIssueRecord[]>

  getOrgsForCurrentUserFn: Operation<PagingInput, { id: string; username: string; name: string | null }[]>

  getGroupsForCurrentUserFn: Operation<
    PagingInput & { topLevelOnly?: boolean },
    (Named & { path: string; fullPath: string; webUrl: string })[]
  >
  getGitLabPullRequestsForUserAssociationFn: PullRequests<{ username: string; association: GitLabAssociation }>

  getBitbucketResourcesForCurrentUserFn: Operation<PagingInput, { id: string; slug: string; name: string | null }[]>
  getBitbucketPullRequestsAuthoredByUserForWorkspaceFn: PullRequests<{ userId: string; workspaceSlug: string }>
  getBitbucketServerPullRequestsForCurrentUserFn: PullRequests<object>

  /**
   * Takes no paging input, unlike the list of projects below it.
   */
  getAzureResourcesForUserFn: Operation<{ userId: string }, Named[]>
  getAzureProjectsForResourceFn: Operation<PagingInput & { namespace: string }, (Named & { namespace: string })[]>
  getReposForAzureProjectFn: Repositories<AzureProjectInput>
  getReposForAzureOrganizationFn: Repositories<{ namespace: string }>
  /** Lists pull requests of a project, or without one of the whole organization. */
  getPullRequestsForAzureProjectFn: PullRequests<
    Partial<AzureProjectInput> & { namespace: string; repo?: RepositoryInput }
  >
  getPullRequestsForAzureProjectsFn: PullRequests<{ projects: AzureProjectInput[]; repo?: RepositoryInput }>
  getIssuesForAzureProjectFn: Issues<AzureProjectInput & AzureWorkItemListInput>
}

/**
 * Every operation is required here, which lets the helper types below read its signature;
 * `ProviderBindings` makes them optional, so test for an operation before calling it.
 */
export type ProviderOperations = GitHostOperations & TrackerOperations

/** The API object of one integration id, and the operations bound to it. */
export type ProviderBindings = Partial<ProviderOperations> & { provider: object }

/** The bindings of one family of hosts, by integration id. */
export type BindingsById = Partial<Record<IntegrationId, ProviderBindings>>

export type ProviderDescriptor = ProviderTableRow & ProviderBindings

export type OperationName = keyof ProviderOperations
/**
 * `InputOf<'getRepoFn'>` is `RepositoryInput`, the first parameter without the options.
 */
export type InputOf<Name extends OperationName> = Parameters<ProviderOperations[Name]>[0]
/**
 * `AnswerOf<'getRepoFn'>` is a `ProviderPage` of a repository record or null, or undefined: the
 * promise is unwrapped, the page is not.
 */
export type AnswerOf<Name extends OperationName> = Awaited<ReturnType<ProviderOperations[Name]>>
