/*
 * Lists, merges and assigns reviewers to pull requests on Bitbucket Cloud. Lists are described as
 * reads and run by the connection's ask, and the list over several repositories reuses the one for
 * a single repository. Writes build their address with pullRequestRoute and fail with their own
 * message unless the connection gets a titled pull request back.
 */
import { isSameCommit } from '#common/git/revisions.ts'
import type { ProviderPage, ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { runCollectionReads } from '#backend/providers/clients/core/collection-reads.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import type { ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import type { PullRequestListInput } from '#backend/providers/clients/facade/descriptor.ts'
import {
  pullRequestsOfAuthor,
  pullRequestsOfRepository,
  pullRequestsRoute,
  type RepositoryFilters,
} from '../host/cloud-pull-requests.ts'
import { toRepositoryName } from '../host/routes.ts'
import { type Connect, type PullRequestReference, repositoryKey } from './connection.ts'

/**
 * Maps the shared strategy names to the words that Bitbucket's merge request takes.
 */
const mergeStrategies: Record<string, string> = {
  MERGE_COMMIT: 'merge_commit',
  FAST_FORWARD: 'fast_forward',
  SQUASH: 'squash',
}

type Options = ProviderRequestOptions | undefined
type PullRequestsPage = Promise<ProviderPage<ProviderPullRequestRecord[]>>

/**
 * The head that the person saw. It may be absent at each level, and mergePullRequest then has
 * nothing to compare.
 */
type SeenHead = { headRef?: { oid: string | null } | null }
type HeadAnswer = { source?: { commit?: { hash?: string } | null } | null }

const pullRequestRoute = ({ id, repository }: PullRequestReference) =>
  pullRequestsRoute({ owner: repository.owner.login, repo: repository.name }) + path`/${id}`

export function bitbucketPullRequestOperations(connect: Connect) {
  // Kept outside the returned object so that getPullRequestsForRepos can call it for each
  // repository.
  const getPullRequestsForRepo = (
    { repo, ...filters }: RepositoryFilters & { repo: RepositoryInput },
    options?: Options,
  ): PullRequestsPage => connect(options).ask(pullRequestsOfRepository(toRepositoryName(repo), filters))

  return {
    getPullRequestsForRepo,

    async getPullRequestsForUserAndWorkspace(
      {
        workspaceSlug,
        userId,
        repos,
        ...input
      }: PullRequestListInput & { workspaceSlug: string; userId: string; repos?: readonly RepositoryInput[] },
      options?: Options,
    ): PullRequestsPage {
      return connect(options).ask(pullRequestsOfAuthor(workspaceSlug, userId, input, repos))
    },

    /** Reads the first page of each repository. */
    async getPullRequestsForRepos(
      { repos, ...filters }: RepositoryFilters & { repos: readonly RepositoryInput[] },
      options?: Options,
    ): PullRequestsPage {
      const { successes, metadata } = await runCollectionReads(repos, {
        // `page: 1` comes after the spread, so a page among the filters can't shift the start.
        run: (repo) => getPullRequestsForRepo({ ...filters, repo, page: 1 }, options),
        // The scope names the repository as "namespace/name", which ties a result to its
        // repository.
        toCollectionScope: (repo) => ({ providerId: 'bitbucket', repositoryId: repositoryKey(repo) }),
        // A repository counts as partial when it has more pages, since only the first is read, or
        // when its page already carries metadata of its own.
        completeness: ({ pageInfo, metadata }) => (pageInfo?.hasNextPage || metadata ? 'partial' : 'complete'),
        concurrency: providerConcurrency,
      })
      // Joins the rows of the reads that succeeded; the metadata goes along so that the caller can
      // tell whether the list is complete.
      return { data: successes.flatMap(({ result }) => result.data), metadata }
    },

    async mergePullRequest(
      { pullRequest, mergeStrategy }: { pullRequest: PullRequestReference & SeenHead; mergeStrategy?: string },
      options?: Options,
    ): Promise<void> {
      // Bitbucket's merge can't name the head that it expects, so the head is compared just before.
      const seen = pullRequest.headRef?.oid
      // Without a known head the extra read is skipped and the merge is sent straight away.
      if (seen) {
        const { source } = await connect(options).get<HeadAnswer>(pullRequestRoute(pullRequest))
        // Throwing here happens before the write, so a changed head leaves the pull request
        // unmerged.
        if (!isSameCommit(source?.commit?.hash, seen))
          throw new Error('Could not merge pull request: its head has changed')
      }
      // "SQUASH" becomes "squash". A strategy that is absent or not in the table gives undefined,
      // and JSON.stringify then drops merge_strategy from the body.
      const body = { type: 'pullrequest', merge_strategy: mergeStrategies[mergeStrategy ?? ''] }
      await connect(options).write(
        'POST',
        `${pullRequestRoute(pullRequest)}/merge`,
        body,
        'Could not merge pull request',
      )
    },

    async setPullRequestReviewers(
      {
        pullRequest,
        reviewers,
      }: { pullRequest: PullRequestReference; reviewers: readonly { username: string | null }[] },
      options?: Options,
    ): Promise<void> {
      // Checked before the request, so one reviewer without a username stops the whole change
      // instead of being left out.
      if (reviewers.some(({ username }) => !username)) {
        throw new Error('Bitbucket reviewer requires "username" for this function.')
      }
      // Carries the complete list and, unlike the body for Bitbucket Server, no version.
      const body = { reviewers: reviewers.map(({ username }) => ({ username })) }
      await connect(options).write('PUT', pullRequestRoute(pullRequest), body, 'Could not set pull request reviewers')
    },
  }
}
