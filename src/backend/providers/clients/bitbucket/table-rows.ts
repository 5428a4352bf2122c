import { rowsWith } from '../facade/table-row.ts'

const filters = ['author', 'review-requested'] as const
const lists = { supportedPullRequestFilters: filters, supportedAccountWidePullRequestFilters: filters }

export const bitbucketRows = {
  ...rowsWith(['bitbucket'], {
    scopes: ['account:read', 'repository:read', 'pullrequest:read', 'issue:read'],
    ...lists,
  }),
  ...rowsWith(['bitbucket-server'], { scopes: ['PROJECT_READ', 'REPO_WRITE'], hasNoIssues: true, ...lists }),
}
