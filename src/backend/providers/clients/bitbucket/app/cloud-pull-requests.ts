import type { PullRequest } from '#common/providers/models/pull-request.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import {
  type BranchPullRequests,
  namesEqual,
  selectBranchPullRequests,
} from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { pullRequestFromBitbucket } from '../model/cloud-models.ts'
import { anyOf, quote, stateClause } from '../model/cloud-query.ts'
import { ownerAndNameOf, providerStates } from '../model/cloud-records.ts'
import type { BitbucketPage, BitbucketPullRequest } from '../model/cloud-wire.ts'
import { cloudRepositoryRoute, mostPullRequestsPerPage } from '../model/routes.ts'
import type { BitbucketCall, Get, ModelOptions, RepositoryName } from './call.ts'

/** Their names have to fit into an address, and their pull requests onto a page. */
export const maxBranchesPerRequest = 20

const peopleFields = '+values.reviewers,+values.participants'
const etagFields = [
  'values.id',
  'values.state',
  'values.draft',
  'values.updated_on',
  'values.source.commit.hash',
  'next',
]
const reviewEtagFields = [
  'values.author.uuid',
  'values.participants.user.uuid',
  'values.participants.approved',
  'values.participants.state',
  'values.participants.participated_on',
  'values.reviewers.uuid',
]

/** Without `headOwner` the branch is the repository's own, else that of this owner's fork. */
interface Head {
  branch: string
  headOwner?: string
}

type Listed = Partial<BitbucketPage<BitbucketPullRequest>>

const listRoute = ({ owner, repo }: RepositoryName) => `${cloudRepositoryRoute(owner, repo)}/pullrequests`

export function cloudPullRequestLookups(get: Get) {
  async function readNumbers(
    call: BitbucketCall,
    repository: RepositoryName,
    numbers: readonly number[],
    fields: string,
  ): Promise<(BitbucketPullRequest | undefined)[]> {
    if (numbers.length === 0) return []
    if (numbers.length > mostPullRequestsPerPage) {
      throw new Error(`Cannot read more than ${mostPullRequestsPerPage} Bitbucket pull requests in one request`)
    }
    const route = withQuery(listRoute(repository), {
      q: `id IN (${numbers.map(Number).join(',')})`,
      fields,
      pagelen: numbers.length,
      // Without them only open ones are listed.
      state: Object.keys(providerStates),
    })
    const answer = await orWhenNotFound<Listed | null, Listed>(get(call, route), { values: [] })
    const name = `${repository.owner}/${repository.repo}`
    if (!answer?.values) throw new Error(`Bitbucket returned no pull requests for ${name}`)
    if (answer.next) throw new Error(`Bitbucket returned a partial page of ${name}`)
    const byNumber = new Map(answer.values.map((raw) => [raw.id, raw]))
    return numbers.map((number) => byNumber.get(number))
  }

  /** One entry per head. Bitbucket allows a thousand requests an hour, so the heads share one as long as a page holds them. */
  async function getPullRequestsForBranches(
    call: BitbucketCall,
    repository: RepositoryName,
    heads: readonly Head[],
    options: ModelOptions & { limit: number },
  ): Promise<BranchPullRequests<PullRequest>[]> {
    const { limit, currentAccount, projection = 'batch' } = options
    const branches = [...new Set(heads.map(({ branch }) => branch))]
    const ofBranches = anyOf(branches.map((branch) => `source.branch.name=${quote(branch)}`))
    const route = withQuery(listRoute(repository), {
      q: `${ofBranches} AND ${stateClause(['OPEN', 'MERGED', 'CLOSED'])}`,
      sort: '-updated_on',
      pagelen: heads.length > 1 ? mostPullRequestsPerPage : Math.min(limit, mostPullRequestsPerPage),
      fields: peopleFields,
    })
    const answer = await orWhenNotFound<Listed | null, Listed>(get(call, route), { values: [] })
    const { values, next } = answer ?? {}
    if (!values) {
      throw new Error(
        `Bitbucket returned no pull requests for ${repository.owner}/${repository.repo}:${branches.join()}`,
      )
    }
    if (next && heads.length > 1) {
      const alone = await mapWithConcurrency(heads, providerConcurrency, (head) =>
        getPullRequestsForBranches(call, repository, [head], options),
      )
      return alone.flat()
    }
    return heads.map(({ branch, headOwner }) =>
      selectBranchPullRequests(values, {
        matchesHead({ source, destination }) {
          if (source.branch.name !== branch || !source.repository) return false
          const isOwn = source.repository.uuid === destination.repository.uuid
          return headOwner === undefined
            ? isOwn
            : !isOwn && namesEqual(ownerAndNameOf(source.repository).owner, headOwner)
        },
        updatedAt: (raw) => Date.parse(raw.updated_on),
        map: (raw) => pullRequestFromBitbucket(raw, call.integration, { currentAccount, projection }),
        limit,
        hasMore: Boolean(next),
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
      const route = withQuery(listRoute(repository) + path`/${number}`, { fields: peopleFields })
      const raw = await orWhenNotFound(get<BitbucketPullRequest>(call, route), undefined)
      if (raw === null)
        throw new Error(`Bitbucket returned no pull request for ${repository.owner}/${repository.repo}#${number}`)
      return raw && pullRequestFromBitbucket(raw, call.integration, options)
    },

    /** One entry per number. The records hold only the fields of change detection. */
    getPullRequestsEtagFields: (
      call: BitbucketCall,
      repository: RepositoryName,
      numbers: readonly number[],
      etagIncludes: readonly string[] = [],
    ): Promise<(BitbucketPullRequest | undefined)[]> =>
      readNumbers(
        call,
        repository,
        numbers,
        [...etagFields, ...(etagIncludes.includes('reviewDecision') ? reviewEtagFields : [])].join(','),
      ),

    /** One entry per number. */
    async getPullRequests(
      call: BitbucketCall,
      repository: RepositoryName,
      numbers: readonly number[],
      options: ModelOptions,
    ): Promise<(PullRequest | undefined)[]> {
      const found = await readNumbers(call, repository, numbers, peopleFields)
      return found.map((raw) => raw && pullRequestFromBitbucket(raw, call.integration, options))
    },

    getPullRequestsForBranches,
  }
}
