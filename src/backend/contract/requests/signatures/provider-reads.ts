/*
 * Types the requests that read issues, pull requests, organizations, projects and repositories,
 * together with those that refresh such lists. Reads come as whole lists, as searches with
 * matching count and capability calls, and as lookups of one item that answer null when there is
 * none to give. A search may carry a `readId`, which is the handle that the matching cancel call
 * takes, so a search sent without one can't be named for cancelling. Two refresh calls also hand
 * out an all-visible token, while the others answer nothing.
 */
import type { ObservedWarnings } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type * as Answer from '#common/providers/read-answers.ts'
import type { AllVisibleToken, TodoReadHealth } from '#common/providers/read-health.ts'
import type * as Request from '#common/providers/read-requests.ts'
import type { ProviderIssue, ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'

/** A query as pages send it, which may have null for a member that is left out. */
type Query<Lookup> = {
  /**
   * Tests whether undefined fits the member's type, which is how optional members are told from
   * required ones. With `{ id: string; org?: string }`, `id` stays string, while `org` also takes
   * null. Mapping over `keyof Lookup` keeps each member's optional mark, so `org` can still be
   * left out. Code that receives a Query must treat null and a missing member alike.
   */
  [Member in keyof Lookup]: undefined extends Lookup[Member] ? Lookup[Member] | null : Lookup[Member]
}

/**
 * The default `unknown` adds nothing in an intersection, so plain OfProvider is just `{ providerId
 * }`. With `{ ref: string }` as the argument, the query needs both `providerId` and `ref`.
 */
type OfProvider<Members = unknown> = { providerId: ProviderId } & Members

/** Issues, pull requests, organizations, projects and repositories of git hosts and trackers. */
export interface ProviderReadSignatures {
  'provider.listAllIssues': (request?: Request.IssueListRequest) => Answer.IssuePage
  'provider.listAllVisibleIssues': (request?: Request.PagingRequest) => Answer.AllVisibleIssuePage
  'provider.refreshAllVisibleScope': () => { allVisibleDropToken: AllVisibleToken }
  'provider.listAllPullRequests': (request?: Request.PullRequestListRequest) => Answer.PullRequestPage
  'provider.retryFailedPullRequests': () => void
  'provider.listRepoPullRequests': (params?: Request.RepositoryListRequest) => Answer.RepositoryPullRequestList
  'provider.listRepoIssues': (params?: Request.RepositoryListRequest) => Answer.RepositoryIssueList
  'provider.refreshRepoList': (kind: 'issues' | 'pullRequests') => void

  'provider.searchIssues': (
    opts: Request.SearchOptions<Request.IssueCriteria> & { readId?: string },
  ) => Answer.IssueSearchPage
  'provider.cancelIssueSearch': (readId: string) => void
  'provider.countIssues': (opts: Request.CountRequest<Request.IssueCriteria>) => Answer.CountAnswer
  /** Null for a provider without such a search, and for pull requests. */
  'provider.issueSearchCapabilities': (opts: OfProvider) => Answer.IssueCapabilities | null
  'provider.searchPullRequests': (
    opts: Request.SearchOptions<Request.PullRequestCriteria> & { readId?: string },
  ) => Answer.PullRequestSearchPage
  'provider.cancelPullRequestSearch': (readId: string) => void
  'provider.countPullRequests': (opts: Request.CountRequest<Request.PullRequestCriteria>) => Answer.CountAnswer
  'provider.pullRequestSearchCapabilities': (opts: OfProvider) => Answer.PullRequestCapabilities | null

  'provider.getIssue': (query: Query<Request.IssueLookup>) => ProviderIssue | null
  'provider.getPullRequest': (query: Query<Request.PullRequestLookup>) => ProviderPullRequestRow | null
  /** `ref` is an address, a tracker's key, or `owner/repo#12`. */
  'provider.resolveProviderItem': (
    query: OfProvider<{ ref: string }>,
  ) => ProviderIssueRow | ProviderPullRequestRow | null

  'provider.listOrgs': (options?: { providerId?: ProviderId; forceRefresh?: boolean }) => Answer.OrgList
  'provider.listProviderProjects': (query: OfProvider<{ org?: string | null }>) => Answer.ProjectList
  'provider.listProviderRepos': (query: OfProvider<{ org?: string | null; project?: string | null }>) => Answer.RepoList
  'provider.listLinearProjects': (connectionId?: string | null) => Answer.LinearProjectList
  'provider.refreshProviderProjects': (providerId: ProviderId) => void
  'provider.refreshProviderRepos': (providerId: ProviderId) => void

  /** `connectReturn` says that the person is back from a provider's sign-in page. */
  'provider.refresh': (opts?: { connectReturn?: 'link' | 'focus' }) => {
    /**
     * The summaries have the same type as the answer of 'provider.listProviders', so a caller can
     * replace its list from this answer without a second request.
     */
    providers: ProviderSummary[]
    /**
     * Required here, as in 'provider.refreshAllVisibleScope', so a caller may use it without
     * testing for absence.
     */
    allVisibleDropToken: AllVisibleToken
  }
  'provider.getTodoReadHealth': () => TodoReadHealth
  'provider.listObservedProviderWarnings': () => ObservedWarnings
}
