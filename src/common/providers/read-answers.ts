/** What the provider service answers. Trouble is data: rows stand beside warnings and a coverage. */
import type { ProviderWarning } from './coverage/provider-warnings.ts'
import type { ReadCoverage } from './coverage/read-coverage.ts'
import type { ProviderId } from './provider-ids.ts'
import type { PullRequestReviewWord } from './pull-request-activity.ts'
import type { AllVisibleToken, IssuePagePublication } from './read-health.ts'
import type { PullRequestRelationshipName } from './read-requests.ts'
import type { ProviderIssueRow, ProviderPullRequestRow } from './rows.ts'
import type * as Integration from './search-criteria.ts'

export interface ListAnswer extends ReadCoverage {
  warnings: ProviderWarning[]
  /** The account, a connection or a pull request changed during the read, so it has no rows. Ask again. */
  stale?: true
}

export interface PageAnswer extends ListAnswer {
  page: { currentPage: number; itemsPerPage: number; truncated?: boolean }
  hasMore: boolean
  cursor?: string
}

export interface PullRequestPage extends PageAnswer {
  pullRequests: ProviderPullRequestRow[]
}

export interface IssuePage extends PageAnswer {
  issues: ProviderIssueRow[]
  publication?: IssuePagePublication
}

export interface AllVisibleIssuePage extends IssuePage {
  orgDiscoveryFailed?: true
  readToken?: AllVisibleToken
  /** The list was dropped while this page was read. */
  superseded?: true
}

export interface SearchOutcome {
  cancelled?: true
  refused?: true
  refusalReason?: string
  /** How many the provider matched, where it serves only `omissionLimit` of them. */
  omissionTotalCount?: number
  omissionLimit?: number
}

export type IssueSearchPage = IssuePage & SearchOutcome
export type PullRequestSearchPage = PullRequestPage & SearchOutcome

export type IssueCapabilities = Omit<Integration.IssueSearchCapabilities, 'sorts'>

export interface PullRequestCapabilities extends Omit<
  Integration.PullRequestSearchCapabilities,
  'sorts' | 'relationships'
> {
  relationships: PullRequestRelationshipName[]
}

export interface ScopeCount {
  key: string
  count?: number
  exceedsProviderLimit: boolean
  providerLimit?: number
}

export interface CountAnswer extends ListAnswer, Pick<SearchOutcome, 'refused' | 'refusalReason'> {
  counts: ScopeCount[]
}

export interface ListedRepository {
  providerId: ProviderId
  /** `owner/name` in lower case. */
  key: string
  /** The repository's name as it is shown. */
  repo: string
}

/** What became of the repositories of a repository list. */
export interface RepositoryListOutcome {
  /** Repositories that are too busy to be listed unless they are asked for by name. */
  skippedRepos: (ListedRepository & { openCount: number })[]
  /** Repositories of which only the `listed` newest items are in the list. */
  cappedRepos: (ListedRepository & { openCount: number; listed: number })[]
  /** How many repositories still wait for their turn. */
  pendingRepos: { providerId: ProviderId; count: number }[]
  listedRepos: ListedRepository[]
}

export type RepositoryPullRequestList = PullRequestPage & RepositoryListOutcome
export type RepositoryIssueList = IssuePage & RepositoryListOutcome

interface Listed {
  providerId: ProviderId
  url?: string
  /** The installation of a self-hosted provider. */
  baseUrl?: string
}

export interface ProviderOrg extends Listed {
  id: string
  name: string
}

export interface ProviderProject extends Listed {
  id: string
  org: string
  /** The key on a tracker that has keys, else the name. */
  project: string
  name: string
}

export interface ProviderRepo extends Listed {
  id: string
  owner: string
  project?: string
  repo: string
  cloneHttps?: string
  cloneSsh?: string
  defaultBranch?: string
  isFork?: boolean
  isArchived?: boolean
  canPush?: boolean
}

export interface LinearProject {
  providerId: 'linear'
  id: string
  name: string
  state: string
  url: string
}

export type OrgList = ListAnswer & { orgs: ProviderOrg[] }
export type ProjectList = ListAnswer & { projects: ProviderProject[] }
export type LinearProjectList = ListAnswer & { projects: LinearProject[] }
export type RepoList = ListAnswer & { repos: ProviderRepo[] }

export interface ResolvedRepository {
  host: string
  /** The owner. On Azure DevOps the organization, a slash and the project. */
  owner: string
  repo: string
  renamed: boolean
  isFork?: boolean
  parent?: { owner: string; name: string; project?: string }
}

export type RepositoryResolution =
  | { status: 'resolved'; identity: ResolvedRepository }
  | { status: 'unauthorized'; identity: null; refusal?: ProviderWarning }
  | {
      status: 'not_found' | 'host_mismatch' | 'invalid_remote_url' | 'unsupported_provider' | 'undetermined'
      identity: null
    }

export interface CheckLogs {
  supported: boolean
  fetchFailed: boolean
  logs: ({ key: string } & ({ text: string; truncated: boolean } | { unavailable: string }))[]
}

export type ActivityEntry = {
  id: string
  url: string
  author: string | null
  publishedAt: string
  byViewer: boolean
  isMinimized: boolean
  body: string
} & (
  | { kind: 'comment' }
  | { kind: 'review'; state: PullRequestReviewWord }
  | { kind: 'review-comment'; path: string; line?: number }
)

export interface PullRequestActivity {
  supported: boolean
  fetchFailed: boolean
  pages: { key: string; items: ActivityEntry[]; cursor?: string; hasMore: boolean; notFound?: true }[]
}
