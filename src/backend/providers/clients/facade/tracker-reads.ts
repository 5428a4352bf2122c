/*
 * Maps reads of Jira, Linear and Trello to operations of the inherited runner. Jira reads for a
 * resource pass a `resourceId`, those for a Jira server pass a `baseUrl`, and both kinds share
 * several operations. Lists go through `getPagedResult` when the caller pages with a cursor;
 * others call `run` or `read` and shape the answer themselves.
 */
import type { JiraIssueListInput } from '../trackers/jira/jira-provider-api.ts'
import type { LinearIssueQuery } from '../trackers/linear/linear-provider-api.ts'
import type { TrelloCardOptions } from '../trackers/trello/trello-provider-api.ts'
import { OperationRunner, type CallOptions, type OptionsOf, type TokenRecord } from './operation-runner.ts'

/**
 * Leaves out what the methods set themselves: the resource is an argument of its own, and the
 * transitions are fixed below.
 */
type JiraListOptions = Omit<JiraIssueListInput, 'resourceId' | 'includeTransitions'> & CallOptions

/**
 * Whether lists contain the transitions of issues. Nobody shows them there, and Jira would have to compute them for
 * every issue.
 */
const includeTransitions = false

/** The part of the facade that serves Jira, Linear and Trello. */
export class TrackerReads extends OperationRunner {
  getCurrentUserForResource(token: TokenRecord, resourceId: string, options: CallOptions = {}) {
    return this.read(token, 'getCurrentUserForResourceFn', { ...options, resourceId })
  }

  getJiraProjectsForResource(token: TokenRecord, resourceId: string, options: { cursor?: string } = {}) {
    return this.getPagedResult(token, 'getJiraProjectsFn', { ...options, resourceId })
  }

  async getJiraProjectsForResources(token: TokenRecord, resourceIds: string[]) {
    // One operation covers all the resources. It returns no cursor, so the caller can't ask for a
    // further page.
    const page = await this.run(token, 'getJiraProjectsForResourcesFn', { resourceIds })
    return { values: page?.data ?? [], metadata: page?.metadata }
  }

  getIssuesForProjectPaged(token: TokenRecord, projectKey: string, resourceId: string, options: JiraListOptions) {
    return this.getIssuesForProjectsPaged(token, [projectKey], resourceId, options)
  }

  getIssuesForProjectsPaged(token: TokenRecord, projectKeys: string[], resourceId: string, options: JiraListOptions) {
    // `includeTransitions` follows the options, so a value that slips in with them has no effect.
    return this.getPagedResult(token, 'getJiraIssuesForProjectsFn', {
      ...options,
      projectKeys,
      resourceId,
      includeTransitions,
    })
  }

  getIssuesForResourceForCurrentUser(token: TokenRecord, resourceId: string, options: JiraListOptions) {
    return this.getPagedResult(token, 'getIssuesForResourceForCurrentUserFn', {
      ...options,
      resourceId,
      includeTransitions,
    })
  }

  getJiraIssuesEtagFields(token: TokenRecord, resourceId: string, keys: string[]) {
    // Undefined when the provider lacks the operation, whereas the Linear counterpart answers an
    // empty list.
    return this.read(token, 'getJiraIssuesEtagFieldsFn', { resourceId, keys })
  }

  getJiraServerProjects(token: TokenRecord, baseUrl: string) {
    // The same operation as for a resource, but the input is empty because `baseUrl` is a call
    // option. `read` returns only the rows and drops the page information.
    return this.read(token, 'getJiraProjectsFn', { baseUrl })
  }

  getJiraServerIssuesForProjectPaged(
    token: TokenRecord,
    baseUrl: string,
    projectKey: string,
    options: JiraListOptions,
  ) {
    return this.getJiraServerIssuesForProjectsPaged(token, baseUrl, [projectKey], options)
  }

  getJiraServerIssuesForProjectsPaged(
    token: TokenRecord,
    baseUrl: string,
    projectKeys: string[],
    options: JiraListOptions,
  ) {
    // `run` moves `baseUrl` to the request options, so the operation gets the project keys without
    // a `resourceId`.
    return this.getPagedResult(token, 'getJiraIssuesForProjectsFn', {
      ...options,
      projectKeys,
      baseUrl,
      includeTransitions,
    })
  }

  /** The user's issues on a Jira server. The cursor is the server's own offset. */
  async getJiraServerIssuesForCurrentUser(token: TokenRecord, baseUrl: string, options: JiraListOptions) {
    // Calls `run` directly because `getPagedResult` would decode the cursor as a page cursor, and
    // a bare offset would then mean the first page.
    const page = await this.run(token, 'getIssuesForResourceForCurrentUserFn', {
      ...options,
      baseUrl,
      includeTransitions,
    })
    if (!page) return undefined
    const { data, pageInfo, metadata } = page
    // A null `endCursor` becomes undefined, so the result can be passed back as an optional
    // cursor.
    return { data, hasMore: pageInfo.hasNextPage, nextCursor: pageInfo.endCursor ?? undefined, metadata }
  }

  getLinearIssues(
    token: TokenRecord,
    query: LinearIssueQuery,
    options: OptionsOf<'getLinearIssuesFn', keyof LinearIssueQuery>,
  ) {
    // The query is spread last, so its fields win over options of the same name.
    return this.getPagedResult(token, 'getLinearIssuesFn', { ...options, ...query })
  }

  async getLinearIssuesEtagFields(token: TokenRecord, teamKey: string, numbers: number[]) {
    // Falls back to an empty list, so callers can loop over the result without a check.
    return (await this.read(token, 'getLinearIssuesEtagFieldsFn', { teamKey, numbers })) ?? []
  }

  async getTrelloIssuesForBoard(
    token: TokenRecord,
    appKey: string,
    boardId: string,
    options: OptionsOf<'getTrelloIssuesForBoardFn', 'appKey' | 'boardId'> = {},
  ) {
    const page = await this.run(token, 'getTrelloIssuesForBoardFn', { ...options, appKey, boardId })
    // An absent answer reads as a board without cards; paging information isn't passed on.
    return { values: page?.data ?? [], metadata: page?.metadata }
  }

  getTrelloCard(token: TokenRecord, appKey: string, cardId: string, options: TrelloCardOptions = {}) {
    // A card that doesn't exist gives undefined, while other failures are thrown.
    return this.readIfExists(token, 'getTrelloCardFn', { ...options, appKey, cardId })
  }
}
