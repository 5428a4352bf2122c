/*
 * Builds the Bitbucket Server API object from user reads, pull request reads and the writes
 * defined here, all on one connect function. Each write first passes its pull request through
 * targetOf, which yields the route and the version that the body must carry. Input that the server
 * couldn't use is rejected before any request is sent.
 */
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import type { ProviderApiConfig, ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import { serverRepositoryRoute, toRepositoryName } from '../host/routes.ts'
import { toServerRepository } from '../model/server-records.ts'
import type { ServerRepository } from '../model/server-wire.ts'
import { connectTo, type PullRequestReference } from './connection.ts'
import { bitbucketServerPullRequestReads } from './server-pull-request-reads.ts'
import { bitbucketServerUserReads } from './server-users.ts'

type Options = ProviderRequestOptions | undefined
type Write<Input = object> = Input & { pullRequest: PullRequestReference }

/**
 * The address and version for a write. The server refuses it when the pull request has changed since the person saw
 * this version.
 */
function targetOf({ id, repository, version }: PullRequestReference) {
  // Only a missing version is refused. Version 0 is a valid one, so a test for falsy values would
  // block writes to an unchanged pull request.
  if (version === undefined) throw new Error('Bitbucket Server requires "version" for this function.')
  const route =
    serverRepositoryRoute({ owner: repository.owner.login, repo: repository.name }) + path`/pull-requests/${id}`
  return { route, version }
}

/** The REST API of Bitbucket Server and Data Center, answering the records that all hosts share. */
export function createBitbucketServerProviderApi(config: ProviderApiConfig) {
  const connect = connectTo('bitbucket-server', config)

  return {
    ...bitbucketServerUserReads(connect),
    ...bitbucketServerPullRequestReads(connect),

    async getRepo(repository: RepositoryInput, options?: Options) {
      // The input is first brought into the form that the route builder takes, and the raw answer
      // is mapped to the shared record.
      const route = serverRepositoryRoute(toRepositoryName(repository))
      return { data: toServerRepository(await connect(options).get<ServerRepository>(route)) }
    },

    async closePullRequest({ pullRequest }: Write, options?: Options): Promise<void> {
      const { route, version } = targetOf(pullRequest)
      await connect(options).write('POST', `${route}/decline`, { version }, 'Could not close pull request')
    },

    async mergePullRequest(
      input: Write<{ mergeStrategyId?: string; mergeStrategy?: string }>,
      options?: Options,
    ): Promise<void> {
      const { route, version } = targetOf(input.pullRequest)
      // Refusing the cloud's option keeps a caller from getting another strategy than the one they
      // named, without notice.
      if (input.mergeStrategy) throw new Error('Bitbucket Server uses "mergeStrategyId" instead of "mergeStrategy".')
      // Without a mergeStrategyId the field is undefined, and JSON.stringify leaves it out of the
      // body.
      const body = { strategyId: input.mergeStrategyId, version }
      await connect(options).write('POST', `${route}/merge`, body, 'Could not merge pull request')
    },

    async setPullRequestReviewers(
      { pullRequest, reviewers }: Write<{ reviewers: readonly { username: string | null }[] }>,
      options?: Options,
    ): Promise<void> {
      const { route, version } = targetOf(pullRequest)
      // One reviewer without a username fails the whole call, so no shortened list is sent. An
      // empty list passes.
      if (reviewers.some(({ username }) => !username)) {
        throw new Error('Bitbucket Server reviewer requires "username" for this function.')
      }
      // The body holds the complete list of reviewers, not a change to it, so callers must include
      // those who are to stay.
      const body = { reviewers: reviewers.map(({ username }) => ({ user: { name: username } })), version }
      await connect(options).write('PUT', route, body, 'Could not set pull request reviewers')
    },
  }
}
