/*
 * Declares what the GitLab integrations support, as one set of capabilities for both ids. It holds
 * data only: `rowsWith` receives the ids and the fields they share.
 */
import { rowsWith } from '../facade/table-row.ts'

/**
 * Merge request searches offer these sorts only, while issues add title and reactions.
 */
const dateSorts = ['updated:desc', 'updated:asc', 'created:desc', 'created:asc'] as const
const issueSorts = [...dateSorts, 'title:asc', 'title:desc', 'reactions:desc', 'reactions:asc'] as const
/** The relationships by which GitLab can list. It can't do so by who was mentioned, or who has reviewed. */
const relationships = ['author', 'assignee', 'review-requested'] as const

/**
 * Repository-wide and account-wide lists use the same filters and sorts. The filters for issues
 * leave out `review-requested`, which applies to merge requests only. The spreads make new,
 * mutable arrays from the read-only constants.
 */
export const gitLabRows = rowsWith(['gitlab', 'cloud-gitlab-self-hosted'], {
  scopes: ['api', 'read_user', 'read_repository'],
  supportedPullRequestFilters: relationships,
  supportedAccountWidePullRequestFilters: relationships,
  supportedIssueFilters: ['author', 'assignee'],
  supportedAccountWideIssueFilters: ['author', 'assignee'],
  supportedIssueSorts: issueSorts,
  supportedAccountWideIssueSorts: issueSorts,
  supportsIssueStates: true,
  supportedIssueSearch: {
    relationships: ['assigned', 'authored', 'any-assignee', 'unassigned'],
    text: true,
    labels: true,
    milestone: true,
    updatedAfter: true,
    createdAfter: true,
    states: true,
    sorts: [...issueSorts],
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
    sorts: [...dateSorts],
  },
})
