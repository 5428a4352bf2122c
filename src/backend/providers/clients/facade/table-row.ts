import { publicDomainOf, type IntegrationId } from '#common/providers/integration-ids.ts'
import type {
  IssueFilter,
  IssueSearchCapabilities,
  IssueSort,
  PullRequestFilter,
  PullRequestSearchCapabilities,
} from '#common/providers/search-criteria.ts'

/** What one kind of host or tracker can really do. The read layer refuses the rest before anything is sent. */
export interface ProviderTableRow {
  id: IntegrationId
  /** The public web host; empty for a self-hosted kind. */
  domain: string
  /** What a token must be allowed. */
  scopes: readonly string[]

  /** Of the plain lists: the first of each pair with repositories, the second without. */
  supportedPullRequestFilters?: readonly PullRequestFilter[]
  supportedAccountWidePullRequestFilters?: readonly PullRequestFilter[]
  supportedIssueFilters?: readonly IssueFilter[]
  supportedAccountWideIssueFilters?: readonly IssueFilter[]
  supportedIssueSorts?: readonly IssueSort[]
  supportedAccountWideIssueSorts?: readonly IssueSort[]
  /** Whether the plain lists take an issue state other than `open`. */
  supportsIssueStates?: boolean
  /** For a git host that has no issue tracker of its own. */
  hasNoIssues?: boolean

  /** Absent for a provider without a filtered search of that kind. What a record leaves out is not supported. */
  supportedIssueSearch?: Partial<IssueSearchCapabilities>
  supportedPullRequestSearch?: Partial<PullRequestSearchCapabilities>
  /** One pull-request count can hold several relationships without counting a pull request twice. */
  countsSeveralRelationships?: boolean
  /** Names of organizations, projects and repositories never go into a query text, so they may hold blanks. */
  allowsBlanksInScopeNames?: boolean
}

/** A cloud service and its self-hosted sibling, which mostly differ in nothing else. */
export function rowsWith<Id extends IntegrationId>(
  ids: readonly Id[],
  capabilities: Omit<ProviderTableRow, 'id' | 'domain'>,
): Record<Id, ProviderTableRow> {
  const rows = ids.map((id) => [id, { id, domain: publicDomainOf(id), ...capabilities }])
  return Object.fromEntries(rows) as Record<Id, ProviderTableRow>
}
