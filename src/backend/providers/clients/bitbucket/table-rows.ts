/*
 * Declares what each of the two Bitbucket kinds supports, as rows built by `rowsWith`.
 */
import { rowsWith } from '../facade/table-row.ts'

const filters = ['author', 'review-requested'] as const
/**
 * Both kinds spread this object, so a change to the filters reaches both.
 */
const lists = { supportedPullRequestFilters: filters, supportedAccountWidePullRequestFilters: filters }

/**
 * The server's search relationships and sorts match those `search-query.ts` accepts; one added
 * only here would be refused there.
 */
export const bitbucketRows = {
  ...rowsWith(['bitbucket'], {
    scopes: ['account:read', 'repository:read', 'pullrequest:read', 'issue:read'],
    ...lists,
    supportedIssueFilters: ['author', 'assignee'],
    supportedIssueSorts: ['updated:desc'],
    supportsIssueStates: true,
  }),
  ...rowsWith(['bitbucket-server'], {
    scopes: ['PROJECT_READ', 'REPO_WRITE'],
    hasNoIssues: true,
    ...lists,
    supportedPullRequestSearch: {
      relationships: ['author', 'review-requested', 'reviewed-by'],
      states: ['open', 'closed', 'merged', 'all'],
      text: true,
      draft: true,
      includeArchived: true,
      repositoryScope: true,
      sorts: ['updated:desc', 'updated:asc'],
    },
    countsSeveralRelationships: true,
  }),
}
