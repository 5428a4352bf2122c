/*
 * Looks up the issues of a Bitbucket Cloud repository: one by number, one page, or all open ones
 * that concern an account. Requests are built in the host module and sent through the `ask` that
 * is passed in. `getIssuesPage` hands out records, not issues, so that the caller which drains it
 * can map them with its own projection. Pull requests are reached through the function passed in,
 * for numbers that may name either kind.
 */
import { toIssueShape } from '#common/providers/models/issue-mappers.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type { ReadProjection } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { ProviderIssueRecord } from '#common/providers/provider-records.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import {
  decodePageCursor,
  encodePageCursor,
  noCursor,
  type PagedResult,
} from '#backend/providers/clients/facade/page-cursor.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { type IssueListOptions, issuesOfRepository, oneIssue } from '../host/cloud-issues.ts'
import type { RepositoryName } from '../host/routes.ts'
import type { Ask, BitbucketCall, ModelOptions } from './call.ts'

export interface IssuePageOptions extends IssueListOptions {
  cursor?: string
}

type GetPullRequest = (
  call: BitbucketCall,
  repository: RepositoryName,
  number: string,
  options: ModelOptions,
) => Promise<PullRequest | undefined>

export function cloudIssueLookups(ask: Ask, getPullRequest: GetPullRequest) {
  async function getIssue(
    call: BitbucketCall,
    repository: RepositoryName,
    number: number | string,
    projection: ReadProjection = 'point',
  ) {
    const record = await orWhenNotFound(ask(call, oneIssue(repository, number)), undefined)
    return record && toIssueShape(record, call.integration, { projection })
  }

  /**
   * Reads a page of issues. Most repositories have no issue tracker; Bitbucket answers 404 for them, and they have no
   * issues.
   */
  async function getIssuesPage(
    call: BitbucketCall,
    repository: RepositoryName,
    options: IssuePageOptions,
  ): Promise<PagedResult<ProviderIssueRecord>> {
    const { page = 1 } = decodePageCursor(options.cursor)
    const read = ask(call, issuesOfRepository(repository, options, page))
    // Only on the first page does a 404 mean that there are no issues. On a later page the error
    // is passed on, because an empty answer there would look like the end of the list.
    const found = await (page === 1 ? orWhenNotFound(read, undefined) : read)
    if (!found) return { values: [] }
    const { data, metadata, next } = found
    const more = next !== null
    return { values: data, metadata, paging: { more, page, cursor: more ? encodePageCursor(next) : noCursor } }
  }

  return {
    getIssue,
    getIssuesPage,

    /**
     * Reads what a number refers to. Issues and pull requests are numbered separately, so it can name both; without a
     * `type` the pull request wins.
     */
    async getIssueOrPullRequest(
      call: BitbucketCall,
      repository: RepositoryName,
      number: string,
      type?: 'issue' | 'pullrequest',
    ): Promise<Issue | PullRequest | undefined> {
      // With `type` set to 'issue' no pull request is requested. Without a type, the issue is
      // requested only after the pull request lookup has found nothing, so a number that names
      // both costs one request.
      const pullRequest =
        type === 'issue' ? undefined : await getPullRequest(call, repository, number, { projection: 'point' })
      return pullRequest ?? (type === 'pullrequest' ? undefined : getIssue(call, repository, number))
    },

    /** The open issues that the account reported or is assigned. */
    async getUsersIssuesForRepo(call: BitbucketCall, accountId: string, repository: RepositoryName) {
      // Both filters are joined by OR in the query, so an issue that the account reported and is
      // also assigned comes back once. No state is given, which makes the query default to open
      // issues.
      const concerning = { accountId, filters: ['assignee', 'author'] } as const
      const { values, truncated } = await drainPages((cursor) =>
        getIssuesPage(call, repository, { concerning, cursor }),
      )
      // The empty array makes `flatMap` drop a record that yields no issue.
      const toIssue = (record: ProviderIssueRecord) =>
        toIssueShape(record, call.integration, { projection: 'account' }) ?? []
      return { values: values.flatMap(toIssue), truncated }
    },
  }
}
