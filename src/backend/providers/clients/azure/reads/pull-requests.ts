/*
 * Reads pull requests for a token, either one by its number or those of a branch. The REST read
 * runs within `withAzureCall`, and `orWhenNotFound` wraps its promise, so that a missing resource
 * is answered as undefined instead of an error.
 */
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import type { CallOptions, TokenRecord } from '#backend/providers/clients/facade/operation-runner.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import type { AzurePullRequest } from '../model/wire.ts'
import { readBranchPullRequests, readPullRequest } from '../rest/pull-request-requests.ts'
import { withAzureCall } from './facade-call.ts'

/**
 * An empty answer isn't treated as a missing pull request, since `readPullRequest` throws a plain
 * error for it.
 */
export function getAzurePullRequest(
  api: ProvidersApi,
  token: TokenRecord,
  repo: RepositoryInput,
  number: number,
  options: CallOptions,
): Promise<AzurePullRequest | undefined> {
  const read = withAzureCall(api, token, options, ({ rest }) => readPullRequest(rest, repo, number))
  return orWhenNotFound(read, undefined)
}

/** The pull requests of a branch; undefined when the repository does not exist. */
export function getAzurePullRequestsForBranch(
  api: ProvidersApi,
  token: TokenRecord,
  repo: RepositoryInput,
  branch: string,
  top: number,
  options: CallOptions,
): Promise<AzurePullRequest[] | undefined> {
  // An existing repository without matching pull requests gives an empty array, which callers must
  // tell apart from undefined.
  const read = withAzureCall(api, token, options, ({ rest }) => readBranchPullRequests(rest, repo, branch, top))
  return orWhenNotFound(read, undefined)
}
