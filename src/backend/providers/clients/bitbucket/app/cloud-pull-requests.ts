import type { PullRequest } from '#common/providers/models/pull-request.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import {
  type BranchPullRequests,
  namesEqual,
  selectBranchPullRequests,
} from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import {
  mostPullRequestsPerPage,
  onePullRequest,
  pullRequestChanges,
  pullRequestsByNumber,
  pullRequestsOfBranches,
} from '../host/cloud-pull-requests.ts'
import type { RepositoryName } from '../host/routes.ts'
import { toCloudPullRequest } from '../model/cloud-models.ts'
import type { BitbucketPullRequest } from '../model/cloud-wire.ts'
import type { Ask, BitbucketCall, ModelOptions } from './call.ts'

/** Their names have to fit into an address, and their pull requests onto a page. */
export const maxBranchesPerRequest = 20

/** Without `headOwner` the branch is the repository's own, else that of this owner's fork. */
interface Head {
  branch: string
  headOwner?: string
}

export function cloudPullRequestLookups(ask: Ask) {
  /** One entry per head. Bitbucket allows a thousand requests an hour, so the heads share one as long as a page holds them. */
  async function getPullRequestsForBranches(
    call: BitbucketCall,
    repository: RepositoryName,
    heads: readonly Head[],
    options: ModelOptions & { limit: number },
  ): Promise<BranchPullRequests<PullRequest>[]> {
    const { limit, currentAccount, projection = 'batch' } = options
    const branches = [...new Set(heads.map(({ branch }) => branch))]
    const read = pullRequestsOfBranches(repository, branches, heads.length > 1 ? mostPullRequestsPerPage : limit)
    const { values, hasMore } = await orWhenNotFound(ask(call, read), { values: [], hasMore: false })
    if (hasMore && heads.length > 1) {
      const alone = await mapWithConcurrency(heads, providerConcurrency, (head) =>
        getPullRequestsForBranches(call, repository, [head], options),
      )
      return alone.flat()
    }
    return heads.map(({ branch, headOwner }) =>
      selectBranchPullRequests(values, {
        matchesHead({ headRef, headRepository, isCrossRepository }) {
          if (headRef?.name !== branch || !headRepository) return false
          if (headOwner === undefined) return !isCrossRepository
          return isCrossRepository && namesEqual(headRepository.owner.login, headOwner)
        },
        updatedAt: ({ updatedDate }) => updatedDate.getTime(),
        map: (record) => toCloudPullRequest(record, call.integration, { currentAccount, projection }),
        limit,
        hasMore,
      }),
    )
  }

  return {
    async getPullRequest(
      this: void,
      call: BitbucketCall,
      repository: RepositoryName,
      number: number | string,
      options?: ModelOptions,
    ): Promise<PullRequest | undefined> {
      const record = await orWhenNotFound(ask(call, onePullRequest(repository, number)), undefined)
      return record && toCloudPullRequest(record, call.integration, options)
    },

    /** One entry per number. The records hold only the fields of change detection. */
    async getPullRequestsEtagFields(
      call: BitbucketCall,
      repository: RepositoryName,
      numbers: readonly number[],
      etagIncludes?: readonly string[],
    ): Promise<(BitbucketPullRequest | undefined)[]> {
      if (numbers.length === 0) return []
      return orWhenNotFound(
        ask(call, pullRequestChanges(repository, numbers, etagIncludes)),
        numbers.map(() => undefined),
      )
    },

    /** One entry per number. */
    async getPullRequests(
      call: BitbucketCall,
      repository: RepositoryName,
      numbers: readonly number[],
      options: ModelOptions,
    ): Promise<(PullRequest | undefined)[]> {
      if (numbers.length === 0) return []
      const found = await orWhenNotFound(
        ask(call, pullRequestsByNumber(repository, numbers)),
        numbers.map(() => undefined),
      )
      return found.map((record) => record && toCloudPullRequest(record, call.integration, options))
    },

    getPullRequestsForBranches,
  }
}
