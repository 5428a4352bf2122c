/*
 * Turns the list filters of issues and merge requests into the pieces of a GraphQL query, and
 * holds the limits for reading lists. Each filter becomes a row of name, type and value; rows
 * without a value are dropped, and the rest give matching variables, declarations and arguments.
 */
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'

/** The longest page. More rows would exceed GitLab's limit on the cost of a query. */
const mostPerList = 50

export const listPageSize = (requested: number | undefined): number =>
  clampPageSize(requested, mostPerList, mostPerList)

/**
 * Passed to the fan-out over projects as its concurrency.
 */
export const fanOutConcurrency = 5

export interface IssueFilters {
  updatedBefore?: string
  authorLogin?: string
  assigneeLogins?: string[]
  labelNames?: string[]
}

export interface PullRequestFilters extends IssueFilters {
  isDraft?: boolean
  reviewRequestedLogin?: string
}

type Filter = [name: string, type: string, value: unknown]

/** Writes the given filters as variables, their declarations, and arguments of the list. */
function toVariables(filters: Filter[]) {
  // Drops undefined, empty strings and empty lists, but keeps false, because isDraft false asks
  // for merge requests that are not drafts. An authorLogin of "ada" alone gives "$authorUsername:
  // String" and "authorUsername: $authorUsername".
  const given = filters.filter(
    ([, , value]) => value !== undefined && value !== '' && !(Array.isArray(value) && value.length === 0),
  )
  return {
    variables: Object.fromEntries(given.map(([name, , value]) => [name, value])),
    declarations: given.map(([name, type]) => `$${name}: ${type}`).join(', '),
    listArguments: given.map(([name]) => `${name}: $${name}`).join(', '),
  }
}

/**
 * One assignee uses the singular argument and several use the plural. None also takes the plural
 * branch, where the empty list is dropped.
 */
const issueFiltersOf = ({ updatedBefore, authorLogin, assigneeLogins = [], labelNames }: IssueFilters): Filter[] => [
  ['updatedBefore', 'Time', updatedBefore],
  ['authorUsername', 'String', authorLogin],
  assigneeLogins.length === 1
    ? ['assigneeUsername', 'String', assigneeLogins[0]]
    : ['assigneeUsernames', '[String!]', assigneeLogins],
  ['labelName', '[String]', labelNames],
]

export const getVariablesForIssues = (filters: IssueFilters) => toVariables(issueFiltersOf(filters))

export const getVariablesForPullRequests = (filters: PullRequestFilters) =>
  toVariables([
    ...issueFiltersOf(filters),
    ['draft', 'Boolean', filters.isDraft],
    ['reviewerUsername', 'String', filters.reviewRequestedLogin],
  ])

/**
 * Without the two flags, an archived or a missing project reads as an empty page.
 */
export interface ProjectListOptions {
  cursor?: string
  pageSize?: number
  includeFromArchivedRepos?: boolean
  throwOnMissingProject?: boolean
}
