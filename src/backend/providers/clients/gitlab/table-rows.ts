import { rowsWith } from '../facade/table-row.ts'

export const gitLabRows = rowsWith(['gitlab', 'cloud-gitlab-self-hosted'], {
  scopes: ['api', 'read_user', 'read_repository'],
  supportedPullRequestFilters: ['author', 'assignee', 'review-requested'],
  supportedAccountWidePullRequestFilters: ['author', 'assignee', 'review-requested'],
  supportedIssueFilters: ['author', 'assignee'],
  supportedAccountWideIssueFilters: ['author', 'assignee'],
})
