/*
 * Looks up what one provider can filter, sort and search by, and fills the gaps so that callers
 * needn't check for missing fields. Lists that a row of the provider table leaves out become
 * empty, and the two search descriptions are laid over defaults that support nothing. The result
 * is cloned at the end, so changing it can't reach the shared table or those defaults.
 */
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import type { IssueSearchCapabilities, PullRequestSearchCapabilities } from '#common/providers/search-criteria.ts'
import { providerTable } from '#backend/providers/clients/facade/provider-table.ts'

/**
 * A row overrides these field by field: one that names only `text` still answers `false` for
 * `labels`.
 */
const noIssueSearch: IssueSearchCapabilities = {
  relationships: [],
  text: false,
  labels: false,
  milestone: false,
  updatedAfter: false,
  createdAfter: false,
  withoutLinkedPullRequest: false,
  states: false,
  sorts: [],
}

const noPullRequestSearch: PullRequestSearchCapabilities = {
  relationships: [],
  states: [],
  text: false,
  updatedAfter: false,
  createdAfter: false,
  includeArchived: false,
  draft: false,
  repositoryScope: false,
  organizationScope: false,
  sorts: [],
}

/** The filters that a provider supports. The answer is a copy, which the caller may change. */
export function getSupportedFilters(integrationId: IntegrationId) {
  const row = providerTable[integrationId]
  return structuredClone({
    pullRequests: row.supportedPullRequestFilters ?? [],
    pullRequestsAccountWide: row.supportedAccountWidePullRequestFilters ?? [],
    issues: row.supportedIssueFilters ?? [],
    issuesAccountWide: row.supportedAccountWideIssueFilters ?? [],
    issueSorts: row.supportedIssueSorts ?? [],
    issueSortsAccountWide: row.supportedAccountWideIssueSorts ?? [],
    pullRequestSearch: { ...noPullRequestSearch, ...row.supportedPullRequestSearch },
    issueSearch: { ...noIssueSearch, ...row.supportedIssueSearch },
    issueStates: row.supportsIssueStates === true,
  })
}
