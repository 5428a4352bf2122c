import { defaultSort, type IssueSort, type IssueSortField } from '#common/providers/search-criteria.ts'
import { lookupSortTable } from '#backend/providers/clients/core/paging.ts'
import type { IssueListInput } from '#backend/providers/clients/facade/descriptor.ts'

/** Finds issues that concern a user in any of the named ways. */
export interface JiraUserFilter {
  assignee?: string
  author?: string
  mention?: string
}

const sortFields: Partial<Record<IssueSortField, string>> = {
  updated: 'updated',
  created: 'created',
  closed: 'resolved',
  title: 'summary',
  priority: 'priority',
  dueDate: 'duedate',
}

const orderClauses = Object.fromEntries(
  Object.entries(sortFields).flatMap(([field, jiraField]) =>
    // The key breaks ties, so that paging by offset neither repeats nor skips an issue.
    ['asc', 'desc'].map((direction) => [
      `${field}:${direction}`,
      `ORDER BY ${jiraField} ${direction.toUpperCase()}, key ASC`,
    ]),
  ),
)

export const jqlOrder = (sort: IssueSort = defaultSort): string => lookupSortTable('jira', orderClauses, sort)

/** Quotes a value, so that whatever it holds stays within the quotes. */
const quote = (value: string) => `"${value.replace(/[\\"]/g, '\\$&').replace(/\p{Cc}/gu, ' ')}"`

export const projectClause = (projects: readonly string[]): string => `project in (${projects.map(quote).join(', ')})`

export function stateClauses(states: IssueListInput['states'] = ['open']): string[] {
  if (states.includes('open') === states.includes('closed')) return []
  return [states.includes('open') ? 'statusCategory != Done' : 'statusCategory = Done']
}

export function userClauses({ assignee, author, mention }: JiraUserFilter = {}): string[] {
  const ways = [
    assignee && `assignee = ${quote(assignee)}`,
    author && `creator = ${quote(author)}`,
    // The inner quotes make a phrase of it; without them the text search would read operators in a name.
    mention && `comment ~ ${quote(quote(mention))}`,
  ].filter(Boolean)
  return ways.length > 0 ? [`(${ways.join(' OR ')})`] : []
}
