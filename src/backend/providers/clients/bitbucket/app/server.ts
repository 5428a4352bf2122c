import { type Account, toProviderReference } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { DefaultBranch } from '#backend/providers/integrations/git-host/hook-types.ts'
import { fromProviderPullRequest } from '#backend/providers/integrations/git-host/pull-request-mapper.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { mapProviderError } from '#backend/providers/clients/core/map-provider-error.ts'
import {
  type BranchPullRequests,
  selectBranchPullRequests,
} from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { serverRepositoryRoute } from '../model/routes.ts'
import { toServerPullRequest } from '../model/server-records.ts'
import type { ServerCommit, ServerPage, ServerPullRequest } from '../model/server-wire.ts'
import { type BitbucketCall, type Get, logAndAnswerNothing, type ModelOptions, type RepositoryName } from './call.ts'

type Listed = Partial<ServerPage<ServerPullRequest>>

const noPullRequests: Listed = { values: [], isLastPage: true }

const routeOf = ({ owner, repo }: RepositoryName) => serverRepositoryRoute(owner, repo)

function toPullRequest(call: BitbucketCall, raw: ServerPullRequest, options: ModelOptions): PullRequest {
  try {
    return fromProviderPullRequest(toServerPullRequest(raw), call.integration, options)
  } catch (err) {
    return mapProviderError(call.session, err)
  }
}

export function serverLookups(get: Get) {
  return {
    async getServerPullRequest(
      call: BitbucketCall,
      repository: RepositoryName,
      number: number | string,
      options: ModelOptions = {},
    ): Promise<PullRequest | undefined> {
      const route = routeOf(repository) + path`/pull-requests/${number}`
      const raw = await orWhenNotFound(get<ServerPullRequest>(call, route), undefined)
      if (raw === null)
        throw new Error(`Bitbucket returned no pull request for ${repository.owner}/${repository.repo}#${number}`)
      return raw && toPullRequest(call, raw, options)
    },

    /** Only those that stay within the repository. */
    async getServerPullRequestsForBranch(
      call: BitbucketCall,
      repository: RepositoryName,
      branch: string,
      { limit, currentAccount, projection = 'batch' }: ModelOptions & { limit: number },
    ): Promise<BranchPullRequests<PullRequest>> {
      const at = `refs/heads/${branch}`
      const query = { at, direction: 'OUTGOING', state: 'ALL', order: 'NEWEST', limit }
      const route = withQuery(`${routeOf(repository)}/pull-requests`, query)
      const answer = await orWhenNotFound(get<Listed>(call, route), noPullRequests)
      if (!answer?.values) {
        throw new Error(`Bitbucket returned no pull requests for ${repository.owner}/${repository.repo}:${branch}`)
      }
      return selectBranchPullRequests(answer.values, {
        matchesHead: ({ fromRef, toRef }) => fromRef.id === at && fromRef.repository?.id === toRef.repository.id,
        updatedAt: ({ updatedDate }) => updatedDate,
        map: (raw) => toPullRequest(call, raw, { currentAccount, projection }),
        limit,
        hasMore: answer.isLastPage !== true,
      })
    },

    async getServerPullRequestForCommit(
      call: BitbucketCall,
      repository: RepositoryName,
      sha: string,
    ): Promise<PullRequest | undefined> {
      const route = routeOf(repository) + path`/commits/${sha}/pull-requests`
      const answer = await orWhenNotFound(get<Listed>(call, route), noPullRequests)
      if (!answer?.values) {
        throw new Error(`Bitbucket returned no pull requests for ${repository.owner}/${repository.repo}@${sha}`)
      }
      const [latest] = answer.values.toSorted((a, b) => b.updatedDate - a.updatedDate)
      return latest && toPullRequest(call, latest, { projection: 'point' })
    },

    /** The id is empty for an author whose address belongs to no user. */
    async getServerAccountForCommit(
      call: BitbucketCall,
      repository: RepositoryName,
      sha: string,
    ): Promise<Account | undefined> {
      const route = routeOf(repository) + path`/commits/${sha}`
      const author = (await get<ServerCommit>(call, route).catch(logAndAnswerNothing))?.author
      if (!author) return undefined
      const { id, name, emailAddress: email, avatarUrl } = author
      const provider = toProviderReference(call.integration)
      return id === undefined
        ? { provider, id: '', name, email }
        : { provider, id: String(id), username: name, name, email, avatarUrl }
    },

    async getServerDefaultBranch(call: BitbucketCall, repository: RepositoryName): Promise<DefaultBranch | undefined> {
      const ref = await orWhenNotFound(get<{ displayId: string }>(call, `${routeOf(repository)}/default-branch`), null)
      return ref ? { provider: toProviderReference(call.integration), name: ref.displayId } : undefined
    },
  }
}
