/*
 * Declares which scopes, filters, searches and sorts the two Azure DevOps providers support. Both
 * rows start from `shared`, and `azure-devops-server` adds the search abilities.
 */
import { rowsWith } from '../facade/table-row.ts'
import { workItemRelationships, workItemSorts } from './wiql/work-item-query.ts'

const shared = {
  scopes: ['vso.code', 'vso.identity', 'vso.project', 'vso.profile', 'vso.work'],
  supportedPullRequestFilters: ['author', 'review-requested'],
  supportedAccountWidePullRequestFilters: ['author', 'review-requested'],
  supportedIssueFilters: ['author', 'assignee'],
  supportedAccountWideIssueFilters: ['author', 'assignee'],
  supportedIssueSorts: workItemSorts,
  supportedAccountWideIssueSorts: workItemSorts,
  supportsIssueStates: true,
  allowsBlanksInScopeNames: true,
} as const

/**
 * The issue relationships and sorts come from the tables of the WIQL builder, which throws on
 * others. An entry added there is therefore offered here as well, without a second list to
 * maintain.
 */
export const azureRows = {
  ...rowsWith(['azureDevOps'], shared),
  ...rowsWith(['azure-devops-server'], {
    ...shared,
    supportedIssueSearch: {
      relationships: workItemRelationships,
      text: true,
      labels: true,
      updatedAfter: true,
      createdAfter: true,
      states: true,
      sorts: workItemSorts,
    },
    supportedPullRequestSearch: {
      relationships: ['author', 'review-requested', 'reviewed-by'],
      states: ['open', 'closed', 'merged', 'all'],
      text: true,
      createdAfter: true,
      draft: true,
      repositoryScope: true,
      organizationScope: true,
      sorts: ['updated:desc', 'updated:asc', 'created:desc', 'created:asc'],
    },
    countsSeveralRelationships: true,
  }),
}
