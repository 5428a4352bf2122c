/*
 * Builds the table rows of the issue trackers, with the scopes, filters and sort orders that each
 * one supports. The lists of one tracker serve both its normal and its account-wide issue reads.
 */
import type { IssueSort, IssueSortField } from '#common/providers/search-criteria.ts'
import { rowsWith } from '../facade/table-row.ts'

/**
 * Each field gives two sorts, descending first: ['updated', 'title'] becomes updated:desc,
 * updated:asc, title:desc, title:asc.
 */
function lists(filters: readonly ('author' | 'assignee' | 'mention')[], sortFields: IssueSortField[]) {
  const sorts = sortFields.flatMap((field): IssueSort[] => [`${field}:desc`, `${field}:asc`])
  return {
    supportedIssueFilters: filters,
    supportedAccountWideIssueFilters: filters,
    supportedIssueSorts: sorts,
    supportedAccountWideIssueSorts: sorts,
  }
}

const jira = {
  ...lists(['assignee', 'author', 'mention'], ['updated', 'created', 'closed', 'title', 'priority', 'dueDate']),
  supportsIssueStates: true,
}

export const trackerRows = {
  ...rowsWith(['jira'], { scopes: ['read:jira-user', 'read:jira-work'], ...jira }),
  ...rowsWith(['jira-server'], { scopes: [], ...jira }),
  ...rowsWith(['linear'], {
    scopes: ['read'],
    ...lists(['assignee'], ['updated', 'created', 'title']),
    supportsIssueStates: true,
  }),
  ...rowsWith(['trello'], { scopes: ['read'], ...lists(['assignee'], ['updated', 'created', 'title']) }),
}
