/*
 * Looks up pull requests, commit authors and default branches on a Bitbucket Server. Each method
 * sends one request through the `ask` that is passed in and maps the record to a shared model,
 * with the integration of the call as its provider. Most of them turn only a 404 into an empty
 * answer and let other errors through; the account lookup hands every failure to
 * `logAndAnswerNothing` instead.
 */
import { type Account, toProviderReference } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { DefaultBranch } from '#backend/providers/integrations/git-host/hook-types.ts'
import { fromProviderPullRequest } from '#backend/providers/integrations/git-host/pull-request-mapper.ts'
import {
  type BranchPullRequests,
  selectBranchPullRequests,
} from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import type { RepositoryName } from '../host/routes.ts'
import {
  oneServerPullRequest,
  serverAuthorOfCommit,
  serverDefaultBranch,
  serverPullRequestOfCommit,
  serverPullRequestsOfBranch,
} from '../host/server.ts'
import { type Ask, type BitbucketCall, logAndAnswerNothing, type ModelOptions } from './call.ts'

export function serverLookups(ask: Ask) {
  return {
    async getServerPullRequest(
      call: BitbucketCall,
      repository: RepositoryName,
      number: number | string,
      options: ModelOptions = {},
    ): Promise<PullRequest | undefined> {
      const record = await orWhenNotFound(ask(call, oneServerPullRequest(repository, number)), undefined)
      return record && fromProviderPullRequest(record, call.integration, options)
    },

    /** The pull requests of a branch, without those that lead to another repository. */
    async getServerPullRequestsForBranch(
      call: BitbucketCall,
      repository: RepositoryName,
      branch: string,
      { limit, currentAccount, projection = 'batch' }: ModelOptions & { limit: number },
    ): Promise<BranchPullRequests<PullRequest>> {
      // A missing repository counts as a branch without pull requests, so the selection below
      // still runs and gives an answer of the usual shape.
      const { values, hasMore } = await orWhenNotFound(
        ask(call, serverPullRequestsOfBranch(repository, branch, limit)),
        { values: [], hasMore: false },
      )
      return selectBranchPullRequests(values, {
        // The name is compared exactly, so `feature/a` does not pick up `feature/a-2`. A pull
        // request from a fork is left out even if its branch has the same name.
        matchesHead: ({ headRef, isCrossRepository }) => headRef?.name === branch && !isCrossRepository,
        updatedAt: ({ updatedDate }) => updatedDate.getTime(),
        map: (record) => fromProviderPullRequest(record, call.integration, { currentAccount, projection }),
        limit,
        hasMore,
      })
    },

    async getServerPullRequestForCommit(
      call: BitbucketCall,
      repository: RepositoryName,
      sha: string,
    ): Promise<PullRequest | undefined> {
      // At most one pull request comes back from the read, so nothing is selected here. Both a 404
      // and an empty answer leave through the check below.
      const latest = await orWhenNotFound(ask(call, serverPullRequestOfCommit(repository, sha)), undefined)
      return latest && fromProviderPullRequest(latest, call.integration, { projection: 'point' })
    },

    /** The author of a commit. The id is empty when the address belongs to no user. */
    async getServerAccountForCommit(
      call: BitbucketCall,
      repository: RepositoryName,
      sha: string,
    ): Promise<Account | undefined> {
      const author = await ask(call, serverAuthorOfCommit(repository, sha)).catch(logAndAnswerNothing)
      if (!author) return undefined
      const { id, name, emailAddress: email, avatarUrl } = author
      const provider = toProviderReference(call.integration)
      // The comparison is with undefined, not with falsiness, so a numeric id of 0 would still
      // count as a user. An id of 42 becomes '42'. Without an id there is no username or avatar
      // either, only the name and address that the commit carries.
      return id === undefined
        ? { provider, id: '', name, email }
        : { provider, id: String(id), username: name, name, email, avatarUrl }
    },

    async getServerDefaultBranch(call: BitbucketCall, repository: RepositoryName): Promise<DefaultBranch | undefined> {
      const name = await orWhenNotFound(ask(call, serverDefaultBranch(repository)), undefined)
      return name === undefined ? undefined : { provider: toProviderReference(call.integration), name }
    },
  }
}
