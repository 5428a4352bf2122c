import { publicDomainOf, type IntegrationId } from '#common/providers/integration-ids.ts'
import type {
  IssueFilter,
  IssueSearchCapabilities,
  IssueSort,
  PullRequestFilter,
  PullRequestSearchCapabilities,
} from '#common/providers/search-criteria.ts'

/** What one kind of host or tracker supports. All other requests are refused before anything is sent. */
export interface ProviderTableRow {
  id: IntegrationId
  /** The public web host; empty for a self-hosted kind. */
  domain: string
  /** The scopes that a token needs. */
  scopes: readonly string[]

  /**
   * The filters of the plain lists. The first member of each pair is for lists of repositories, the second for lists
   * without.
   */
  supportedPullRequestFilters?: readonly PullRequestFilter[]
  supportedAccountWidePullRequestFilters?: readonly PullRequestFilter[]
  supportedIssueFilters?: readonly IssueFilter[]
  supportedAccountWideIssueFilters?: readonly IssueFilter[]
  supportedIssueSorts?: readonly IssueSort[]
  supportedAccountWideIssueSorts?: readonly IssueSort[]
  /** Whether the plain lists can show issues in another state than `open`. */
  supportsIssueStates?: boolean
  /** Set for a git host without an issue tracker of its own. */
  hasNoIssues?: boolean

  /**
   * What the filtered search for issues supports; absent for a provider without one. Members that are left out aren't
   * supported.
   */
  supportedIssueSearch?: Partial<IssueSearchCapabilities>
  supportedPullRequestSearch?: Partial<PullRequestSearchCapabilities>
  /** Whether one count of pull requests can combine several relationships without counting any twice. */
  countsSeveralRelationships?: boolean
  /**
   * Whether names of organizations, projects and repositories may hold blanks, because they never go into the text of a
   * query.
   */
  allowsBlanksInScopeNames?: boolean
}

/** The rows of a cloud service and its self-hosted sibling, which mostly differ in nothing else. */
export function rowsWith<Id extends IntegrationId>(
  ids: readonly Id[],
  capabilities: Omit<ProviderTableRow, 'id' | 'domain'>,
): Record<Id, ProviderTableRow> {
  const rows = ids.map((id) => [id, { id, domain: publicDomainOf(id), ...capabilities }])
  return Object.fromEntries(rows) as Record<Id, ProviderTableRow>
}
