import type { IssueSort } from '#common/providers/search-criteria.ts'
import { rowsWith } from '../facade/table-row.ts'

const issueSorts = (['updated', 'created', 'comments', 'reactions'] as const).flatMap((field): IssueSort[] => [
  `${field}:desc`,
  `${field}:asc`,
])

export const gitHubRows = rowsWith(['github', 'cloud-github-enterprise'], {
  scopes: ['repo', 'read:user', 'user:email'],
  supportedPullRequestFilters: ['author', 'assignee', 'review-requested', 'mention'],
  supportedAccountWidePullRequestFilters: ['author', 'assignee', 'review-requested', 'reviewed-by', 'mention'],
  supportedIssueFilters: ['author', 'assignee', 'mention'],
  supportedAccountWideIssueFilters: ['author', 'assignee', 'mention'],
  supportedIssueSorts: issueSorts,
  supportedAccountWideIssueSorts: issueSorts,
  supportedIssueSearch: {
    relationships: ['assigned', 'authored', 'mentioned', 'any-assignee', 'unassigned'],
    text: true,
    labels: true,
    milestone: true,
    updatedAfter: true,
    createdAfter: true,
    withoutLinkedPullRequest: true,
    states: true,
    sorts: issueSorts,
  },
  supportedPullRequestSearch: {
    relationships: ['author', 'assignee', 'review-requested', 'reviewed-by', 'mention'],
    states: ['open', 'closed', 'merged', 'all'],
    text: true,
    updatedAfter: true,
    createdAfter: true,
    includeArchived: true,
    draft: true,
    repositoryScope: true,
    organizationScope: true,
    sorts: ['updated:desc', 'updated:asc', 'created:desc', 'created:asc'],
  },
})
