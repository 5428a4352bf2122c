/*
 * Declares the capability rows that the two GitHub ids, cloud and Enterprise, share. The lists at
 * the top feed several entries, so an ordinary filter, its account-wide twin and the matching
 * search option change together.
 */
import type { IssueSort } from '#common/providers/search-criteria.ts'
import { rowsWith } from '../facade/table-row.ts'
import { sortQualifiers } from './search/qualifiers.ts'

/**
 * Object.keys is typed as string[], hence the cast. The offered sorts follow the keys of
 * sortQualifiers, so a sort added there is offered here with no further edit.
 */
const issueSorts = Object.keys(sortQualifiers) as IssueSort[]
const issueFilters = ['author', 'assignee', 'mention'] as const
/**
 * Pull requests offer two review relationships that issueFilters lacks. The list serves both the
 * filters and the pull request search.
 */
const relationships = ['author', 'assignee', 'review-requested', 'reviewed-by', 'mention'] as const

export const gitHubRows = rowsWith(['github', 'cloud-github-enterprise'], {
  scopes: ['repo', 'read:user', 'user:email', 'read:org'],
  supportedPullRequestFilters: relationships,
  supportedAccountWidePullRequestFilters: relationships,
  supportedIssueFilters: issueFilters,
  supportedAccountWideIssueFilters: issueFilters,
  supportedIssueSorts: issueSorts,
  supportedAccountWideIssueSorts: issueSorts,
  supportsIssueStates: true,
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
    relationships: [...relationships],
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
