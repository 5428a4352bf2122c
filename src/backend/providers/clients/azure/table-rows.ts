import { rowsWith } from '../facade/table-row.ts'

export const azureRows = rowsWith(['azureDevOps', 'azure-devops-server'], {
  scopes: ['vso.code', 'vso.identity', 'vso.project', 'vso.profile', 'vso.work'],
  supportedPullRequestFilters: ['author', 'review-requested'],
  supportedAccountWidePullRequestFilters: ['author', 'review-requested'],
  supportedIssueFilters: ['author', 'assignee'],
  supportedAccountWideIssueFilters: ['author', 'assignee'],
  allowsBlanksInScopeNames: true,
})
