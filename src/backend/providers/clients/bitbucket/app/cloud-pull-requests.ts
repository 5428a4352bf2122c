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

/**
 * How many branches one request may name. Their names have to fit into an address, and their pull requests onto a page.
 */
export const maxBranchesPerRequest = 20

/** The head branch of a pull request. It lies in the repository itself, or in the fork of `headOwner`. */
interface Head {
  branch: string
  headOwner?: string
}

export function cloudPullRequestLookups(ask: Ask) {
  /**
   * Answers one entry per head. Bitbucket allows a thousand requests an hour, so several heads share one request as
   * long as a page has room for their pull requests.
   */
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

    /** Reads the fields by which changes are noticed. Answers one entry per number. */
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

    /** Answers one entry per number. */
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
