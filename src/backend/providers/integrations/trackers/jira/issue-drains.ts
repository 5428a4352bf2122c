import { isCancellation } from '#common/async/cancellation.ts'
import type { ProviderIssueRecord } from '#common/providers/provider-records.ts'
import type { CollectionScope, ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import type { IssueFilter } from '#common/providers/search-criteria.ts'
import { ProviderClientError, ProviderNotFoundError } from '#backend/providers/clients/core/errors.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import type { PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import type { JiraUserFilter } from '#backend/providers/clients/trackers/jira/jql.ts'
import { isComplete } from '../tracker-types.ts'

export const jiraPageBudget = 10

export type JiraPageReader = (cursor: string | undefined) => Promise<PagedResult<ProviderIssueRecord>>

export interface JiraDrain {
  issues: ProviderIssueRecord[]
  metadata?: ProviderReadMetadata
  /** How the read ended. `backstop`: it stopped at the limit of pages. */
  status: 'complete' | 'backstop' | 'incomplete'
}

/** The user as they appear in the user fields of issues, and in mentions. */
export interface JiraUserScope {
  userField: string
  mention: string
}

/**
 * The filter for a search that finds the issues of all given relationships. Without any, a person's issues are those
 * assigned to them.
 */
export function toJiraUserFilter(
  filters: readonly IssueFilter[] | undefined,
  { userField, mention }: JiraUserScope,
): JiraUserFilter {
  const asked = filters?.length ? filters : ['assignee']
  return {
    assignee: asked.includes('assignee') ? userField : undefined,
    author: asked.includes('author') ? userField : undefined,
    mention: asked.includes('mention') ? mention : undefined,
  }
}

/** Whether a search failed because its project is gone or hidden, which Jira reports as a mistake in the query. */
export const isMissingProjectFailure = (error: unknown): boolean =>
  (ProviderClientError.is(error) || ProviderNotFoundError.is(error)) &&
  /does not exist for the field 'project'|No project could be found/i.test(error.message)

/** Reads all issues of one project. A project that is gone has none, and `onGone` is called. */
export async function drainProjectIssues(
  readPage: JiraPageReader,
  failureScope: CollectionScope,
  onGone: () => void,
): Promise<JiraDrain> {
  let isGone = false
  const readUnlessGone: JiraPageReader = (cursor) =>
    readPage(cursor).catch((error: unknown) => {
      if (isCancellation(error) || !isMissingProjectFailure(error)) throw error
      isGone = true
      return { values: [] }
    })
  const { values, metadata, truncated, paging } = await drainPages(readUnlessGone, jiraPageBudget, failureScope)
  if (!isGone) return { issues: values, metadata, status: paging ? 'backstop' : truncated ? 'incomplete' : 'complete' }
  onGone()
  return { issues: [], status: 'complete' }
}

/**
 * Reads the issues of several projects with one search, and answers one list per project in the same order. Undefined
 * when the search was incomplete.
 */
export async function searchProjectsIssues(
  readPage: JiraPageReader,
  projectIds: readonly string[],
): Promise<ProviderIssueRecord[][] | undefined> {
  const { values, truncated, metadata } = await drainPages(readPage, jiraPageBudget)
  if (truncated || !isComplete(metadata)) return undefined
  const byProject = Map.groupBy(values, ({ project }) => project?.id)
  return projectIds.map((id) => byProject.get(id) ?? [])
}
