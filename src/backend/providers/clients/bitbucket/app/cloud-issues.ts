import type { Issue } from '#common/providers/models/issue.ts'
import type { ReadProjection } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { IssueFilter, IssueStateFilter } from '#common/providers/search-criteria.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import {
  decodePageCursor,
  encodePageCursor,
  noCursor,
  type PagedResult,
} from '#backend/providers/clients/facade/page-cursor.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { issueFromBitbucket } from '../model/cloud-models.ts'
import { anyOf, quote } from '../model/cloud-query.ts'
import { openIssueStates } from '../model/cloud-records.ts'
import type { BitbucketIssue, BitbucketPage } from '../model/cloud-wire.ts'
import { nextPageOf } from '../model/pages.ts'
import { cloudRepositoryRoute } from '../model/routes.ts'
import type { BitbucketCall, Get, ModelOptions, RepositoryName } from './call.ts'

const closedIssueStates = ['resolved', 'invalid', 'duplicate', 'wontfix', 'closed']

export interface IssuePageOptions {
  state?: IssueStateFilter
  /** Only the issues that concern this account in one of these ways. */
  concerning?: { accountId: string; filters: readonly IssueFilter[] }
  cursor?: string
}

type GetPullRequest = (
  call: BitbucketCall,
  repository: RepositoryName,
  number: string,
  options: ModelOptions,
) => Promise<PullRequest | undefined>

const listRoute = ({ owner, repo }: RepositoryName) => `${cloudRepositoryRoute(owner, repo)}/issues`

function issueQuery({ state = 'open', concerning }: IssuePageOptions): string | undefined {
  const states = { open: openIssueStates, closed: closedIssueStates, all: [] }[state]
  const alternatives = [
    states.map((name) => `state=${quote(name)}`),
    concerning?.filters.map(
      (filter) => `${filter === 'author' ? 'reporter' : 'assignee'}.uuid=${quote(concerning.accountId)}`,
    ) ?? [],
  ]
  return (
    alternatives
      .filter((conditions) => conditions.length > 0)
      .map(anyOf)
      .join(' AND ') || undefined
  )
}

export function cloudIssueLookups(get: Get, getPullRequest: GetPullRequest) {
  async function getIssue(
    call: BitbucketCall,
    repository: RepositoryName,
    number: number | string,
    projection: ReadProjection = 'point',
  ) {
    const raw = await orWhenNotFound(get<BitbucketIssue>(call, listRoute(repository) + path`/${number}`), undefined)
    if (raw === null)
      throw new Error(`Bitbucket returned no issue for ${repository.owner}/${repository.repo}#${number}`)
    return raw && issueFromBitbucket(raw, call.integration, projection)
  }

  /** Most repositories have no issue tracker. Bitbucket answers 404 for those, and they have no issues. */
  async function getIssuesPage(
    call: BitbucketCall,
    repository: RepositoryName,
    options: IssuePageOptions,
  ): Promise<PagedResult<BitbucketIssue>> {
    const { page = 1 } = decodePageCursor(options.cursor)
    const route = withQuery(listRoute(repository), { q: issueQuery(options), sort: '-updated_on', pagelen: 100, page })
    const answer = await orWhenNotFound(get<BitbucketPage<BitbucketIssue>>(call, route), undefined)
    if (answer === undefined && page === 1) return { values: [] }
    if (!answer?.values) throw new Error(`Bitbucket returned no issues for ${repository.owner}/${repository.repo}`)
    const next = nextPageOf(answer, page)
    const more = next !== null
    return { values: answer.values, paging: { more, page, cursor: more ? encodePageCursor(next) : noCursor } }
  }

  return {
    getIssue,
    getIssuesPage,

    /** The two are numbered apart, so one number can name both: without a `type` the pull request wins. */
    async getIssueOrPullRequest(
      call: BitbucketCall,
      repository: RepositoryName,
      number: string,
      type?: 'issue' | 'pullrequest',
    ): Promise<Issue | PullRequest | undefined> {
      const pullRequest =
        type === 'issue' ? undefined : await getPullRequest(call, repository, number, { projection: 'point' })
      return pullRequest ?? (type === 'pullrequest' ? undefined : getIssue(call, repository, number))
    },

    /** The open issues that the account reported or is assigned. */
    async getUsersIssuesForRepo(call: BitbucketCall, accountId: string, repository: RepositoryName) {
      const concerning = { accountId, filters: ['assignee', 'author'] } as const
      const { values, truncated } = await drainPages((cursor) =>
        getIssuesPage(call, repository, { concerning, cursor }),
      )
      return { values: values.flatMap((raw) => issueFromBitbucket(raw, call.integration, 'account') ?? []), truncated }
    },
  }
}
