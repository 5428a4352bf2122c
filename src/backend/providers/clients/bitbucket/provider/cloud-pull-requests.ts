import { isSameCommit } from '#common/git/revisions.ts'
import type { ProviderPage, ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { runCollectionReads } from '#backend/providers/clients/core/collection-reads.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { mapReadableRows } from '#backend/providers/clients/core/readable-rows.ts'
import type { ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import type { PullRequestListInput } from '#backend/providers/clients/facade/descriptor.ts'
import { anyOf, quote, stateClause, textClause } from '../model/cloud-query.ts'
import { toBitbucketPullRequest } from '../model/cloud-records.ts'
import type { BitbucketPullRequest } from '../model/cloud-wire.ts'
import { cloudRepositoryRoute, mostPullRequestsPerPage } from '../model/routes.ts'
import { readNumberedPage } from './cloud-pages.ts'
import { type Connect, type PullRequestReference, repositoryKey } from './connection.ts'

const listFields =
  '+values.participants,+values.destination.repository.links.clone.*,+values.source.repository.links.clone.*'

const pullRequestRows = { rows: 'Bitbucket pull requests', key: 'id', scope: { providerId: 'bitbucket' } }

const mergeStrategies: Record<string, string> = {
  MERGE_COMMIT: 'merge_commit',
  FAST_FORWARD: 'fast_forward',
  SQUASH: 'squash',
}

/** `authorLogin` and `reviewerId` are account ids. With `useOrFilter`, either of them will do. */
type RepositoryFilters = PullRequestListInput & { useOrFilter?: boolean }

type Options = ProviderRequestOptions | undefined
type PullRequestsPage = Promise<ProviderPage<ProviderPullRequestRecord[]>>

type SeenHead = { headRef?: { oid: string | null } | null }
type HeadAnswer = { source?: { commit?: { hash?: string } | null } | null }

const pullRequestRoute = ({ id, repository }: PullRequestReference) =>
  cloudRepositoryRoute(repository.owner.login, repository.name) + path`/pullrequests/${id}`

export function bitbucketPullRequestOperations(connect: Connect) {
  async function readList(route: string, input: PullRequestListInput, condition: string | undefined, options: Options) {
    const query = {
      page: input.page,
      fields: listFields,
      pagelen: clampPageSize(input.pageSize, mostPullRequestsPerPage, mostPullRequestsPerPage),
      q: [stateClause(input.states), condition, textClause(input.query)].filter(Boolean).join(' AND '),
    }
    const page = await readNumberedPage(connect(options), route, query, (raw: BitbucketPullRequest) => raw)
    return { ...page, ...mapReadableRows(page.data, toBitbucketPullRequest, pullRequestRows) }
  }

  async function getPullRequestsForRepo(
    { repo, ...filters }: RepositoryFilters & { repo: RepositoryInput },
    options?: Options,
  ): PullRequestsPage {
    const { reviewerId, authorLogin, useOrFilter } = filters
    const people = [
      reviewerId && `reviewers.uuid=${quote(reviewerId)}`,
      authorLogin && `author.uuid=${quote(authorLogin)}`,
    ]
    const condition = people.filter(Boolean).join(useOrFilter ? ' OR ' : ' AND ')
    const route = `${cloudRepositoryRoute(repo.namespace, repo.name)}/pullrequests`
    return readList(route, filters, condition && `(${condition})`, options)
  }

  return {
    getPullRequestsForRepo,

    async getPullRequestsForUserAndWorkspace(
      input: PullRequestListInput & { workspaceSlug: string; userId: string; repos?: readonly RepositoryInput[] },
      options?: Options,
    ): PullRequestsPage {
      const sources = input.repos?.map((repo) => `source.repository.full_name = ${quote(repositoryKey(repo))}`)
      const route = path`/workspaces/${input.workspaceSlug}/pullrequests/${input.userId}`
      return readList(route, input, sources?.length ? anyOf(sources) : undefined, options)
    },

    /** The first page of each repository. */
    async getPullRequestsForRepos(
      { repos, ...filters }: RepositoryFilters & { repos: readonly RepositoryInput[] },
      options?: Options,
    ): PullRequestsPage {
      const { successes, metadata } = await runCollectionReads(repos, {
        run: (repo) => getPullRequestsForRepo({ ...filters, repo, page: 1 }, options),
        toCollectionScope: (repo) => ({ providerId: 'bitbucket', repositoryId: repositoryKey(repo) }),
        completeness: ({ pageInfo, metadata }) => (pageInfo?.hasNextPage || metadata ? 'partial' : 'complete'),
        concurrency: providerConcurrency,
      })
      return { data: successes.flatMap(({ result }) => result.data), metadata }
    },

    async mergePullRequest(
      { pullRequest, mergeStrategy }: { pullRequest: PullRequestReference & SeenHead; mergeStrategy?: string },
      options?: Options,
    ): Promise<void> {
      // Bitbucket's merge can't name the head that it expects, so the head is compared just before.
      const seen = pullRequest.headRef?.oid
      if (seen) {
        const { source } = await connect(options).get<HeadAnswer>(pullRequestRoute(pullRequest))
        if (!isSameCommit(source?.commit?.hash, seen))
          throw new Error('Could not merge pull request: its head has changed')
      }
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
      if (reviewers.some(({ username }) => !username)) {
        throw new Error('Bitbucket reviewer requires "username" for this function.')
      }
      const body = { reviewers: reviewers.map(({ username }) => ({ username })) }
      await connect(options).write('PUT', pullRequestRoute(pullRequest), body, 'Could not set pull request reviewers')
    },
  }
}
