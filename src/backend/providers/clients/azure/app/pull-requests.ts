/*
 * Finds Azure pull requests by branch or by commit and turns them into the app's own model. A
 * branch lookup converts the listed entry as it is, while the commit lookups query by sha first
 * and then read the pull request that was found. All of them end in `toPullRequest`, which looks
 * up the fork's URLs where there is a fork. They share one fork URL reader for as long as the
 * returned object lives. The batch lookup sends its requests through the caller's gate and keeps
 * failure notices back until the last chunk is done.
 */
import { ChunkIterator } from '#common/collections/iterators.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { ReadProjection } from '#common/providers/models/item-parts.ts'
import type { PullRequest, PullRequestState } from '#common/providers/models/pull-request.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import type { FanOutGate } from '#backend/providers/integrations/git-host/hook-types.ts'
import { toPullRequestState } from '#backend/providers/integrations/git-host/pull-request-mapper.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { mapProviderError } from '#backend/providers/clients/core/map-provider-error.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { takeDeferredFailureNotice } from '#backend/providers/clients/frame/failure-notices.ts'
import { toAzurePullRequestModel } from '../model/pull-request-model.ts'
import { lastChangeOf, stateOfPullRequest } from '../model/pull-request-rules.ts'
import type { AzurePullRequest } from '../model/wire.ts'
import { readBranchPullRequests } from '../rest/pull-request-requests.ts'
import { getRepoApiUrl } from '../rest/repository-address.ts'
import type { AzureRestContext } from '../rest/rest-context.ts'
import type { AzureCall, RestOfCall } from './call.ts'
import { createForkUrlReader, type ForkBatch } from './fork-urls.ts'

/**
 * Caps the commits in one query: 60 commits go out as three queries of 25, 25 and 10.
 */
const commitsPerQuery = 25

/**
 * Keyed by sha. A commit may be missing, so each access has to allow for undefined.
 */
type PullRequestsByCommit = Record<string, AzurePullRequest[] | undefined>

const isOpen = (raw: AzurePullRequest) => stateOfPullRequest(raw) === 'OPEN'

/**
 * Puts open pull requests first, and compares dates only when that gives 0. If `a` is merged since
 * yesterday and `b` is open since last year, the result is 1 - 0 = 1, so `b` comes first in spite
 * of its age.
 */
const openThenNewest = (a: AzurePullRequest, b: AzurePullRequest) =>
  Number(isOpen(b)) - Number(isOpen(a)) || lastChangeOf(b).getTime() - lastChangeOf(a).getTime()

/**
 * Sends all shas as one query, which is why only the first entry of `results` is read. An answer
 * without that entry throws, so that it isn't mistaken for commits that have no pull request.
 */
async function queryCommits(rest: AzureRestContext, repo: RepositoryInput, shas: readonly string[]) {
  const url = `${getRepoApiUrl(rest, repo)}/pullrequestquery`
  const { apiVersion } = await rest.requireResource(repo.namespace, 'pullRequestQuery', '4.1')
  const answer = await rest.send<{ results?: PullRequestsByCommit[] } | null>(
    'POST',
    `${url}?api-version=${apiVersion}`,
    {
      queries: [{ items: shas, type: 'commit' }],
    },
  )
  const results = answer?.results?.[0]
  if (!results) throw new Error(`Azure DevOps returned no pull request query results for ${repo.name}`)
  return results
}

/** Completes a listed pull request, because the list leaves out the reviewers. */
async function readListed(rest: AzureRestContext, repo: RepositoryInput, listed: AzurePullRequest) {
  // The route uses the project and repository ids of the listed entry itself. `repo` supplies only
  // the collection and the name in the error.
  const { repository, pullRequestId } = listed
  const route = path`/${repository.project.id}/_apis/git/repositories/${repository.id}/pullRequests/${pullRequestId}`
  const raw = await rest.get<AzurePullRequest | null>(rest.collectionUrl(repo.namespace) + route)
  // An empty answer is an error here. The callers turn only a "not found" into undefined.
  if (!raw) throw new Error(`Azure DevOps returned no pull request ${pullRequestId} for ${repo.name}`)
  return raw
}

export function azurePullRequestLookups(restOf: RestOfCall) {
  const readForkUrls = createForkUrlReader()

  // Only the conversion runs inside the `try`, so a failure of the fork lookup reaches the caller
  // without passing through `mapProviderError` here. `batch` is left out by the single lookups.
  async function toPullRequest(
    call: AzureCall,
    { namespace }: RepositoryInput,
    raw: AzurePullRequest,
    projection: ReadProjection,
    batch?: ForkBatch,
  ): Promise<PullRequest> {
    const forkId = raw.forkSource?.repository.id
    const forkHead = forkId ? await readForkUrls(restOf(call), namespace, forkId, batch) : undefined
    try {
      return toAzurePullRequestModel(raw, call.integration, namespace, call.baseUrl, forkHead, projection)
    } catch (err) {
      return mapProviderError(call.session, err)
    }
  }

  return {
    async getPullRequestForBranch(
      call: AzureCall,
      repo: RepositoryInput,
      branch: string,
      include?: readonly PullRequestState[],
    ): Promise<PullRequest | undefined> {
      const listed = await orWhenNotFound(readBranchPullRequests(restOf(call), repo, branch), [])
      // Takes the first entry after filtering and sorting, or undefined when none is left. An
      // absent or empty `include` lets every state through, and then an open pull request wins
      // over a closed one that changed later.
      const [raw] = listed
        // A fork's branch can bear the same name, and most forks have a `main`.
        .filter(({ forkSource }) => !forkSource)
        .filter((each) => !include?.length || include.includes(toPullRequestState(stateOfPullRequest(each))))
        .sort(openThenNewest)
      return raw && toPullRequest(call, repo, raw, 'point')
    },

    async getPullRequestForCommit(
      call: AzureCall,
      repo: RepositoryInput,
      sha: string,
    ): Promise<PullRequest | undefined> {
      const rest = restOf(call)
      // Takes the first pull request in the order of the answer, with no sorting by state or date
      // as there is for a branch.
      const listed = (await orWhenNotFound(queryCommits(rest, repo, [sha]), undefined))?.[sha]?.[0]
      const raw = listed && (await orWhenNotFound(readListed(rest, repo, listed), undefined))
      return raw && toPullRequest(call, repo, raw, 'point')
    },

    /** Answers one result per commit. A pull request that holds several of the commits is read once. */
    async getPullRequestsForCommits(
      immediateCall: AzureCall,
      repo: RepositoryInput,
      shas: readonly string[],
      gate: FanOutGate,
    ): Promise<PromiseSettledResult<PullRequest | undefined>[]> {
      // A copy, so that the caller's object keeps its own setting. `rest` and the conversions
      // below all use this copy.
      const call = { ...immediateCall, deferFailure: true }
      const rest = restOf(call)
      const batch: ForkBatch = { gate, failures: [] }
      // Holds promises rather than finished results, so that a second commit of the same pull
      // request joins a read that is still under way.
      const reads = new Map<number, Promise<PullRequest | undefined>>()
      const readWhole = async (listed: AzurePullRequest) => {
        // The gate call covers this read alone. The fork lookup comes after it and receives the
        // same gate through `batch`.
        const raw = await gate(() => orWhenNotFound(readListed(rest, repo, listed), undefined))
        return raw && toPullRequest(call, repo, raw, 'batch', batch)
      }

      const results: PromiseSettledResult<PullRequest | undefined>[] = []
      // Chunks run one after another and are appended in turn, which keeps the results in the
      // order of `shas`.
      for (const part of new ChunkIterator([...shas], commitsPerQuery)) {
        // Started once per chunk and awaited by each of its commits. If it fails, all commits of
        // this chunk are rejected, and the loop still goes on to the next chunk.
        const query = gate(() => orWhenNotFound(queryCommits(rest, repo, part), undefined))
        const settled = await mapSettledWithConcurrency(part, providerConcurrency, async (sha) => {
          const listed = (await query)?.[sha]?.[0]
          if (!listed) return undefined
          // There is no `await` between the check and the `set`, so two commits running side by
          // side can't both start the read.
          if (!reads.has(listed.pullRequestId)) reads.set(listed.pullRequestId, readWhole(listed))
          return reads.get(listed.pullRequestId)
        })
        results.push(...settled)
      }
      // `map` takes the notice of every failure before `find` picks one, so at most one notice is
      // shown however many reads failed.
      batch.failures.map(takeDeferredFailureNotice).find(Boolean)?.show()
      return results
    },
  }
}
