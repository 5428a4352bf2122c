/*
 * Joins the operations of all areas into one client object and binds them to the application's
 * context. An operation is written against `GitHubRequests`, while a caller passes a `GitHubCall`;
 * the binding makes the former from the latter on each call, so no token is kept between calls
 * here.
 */
import type { ApiClientContext } from '#backend/providers/clients/frame/context.ts'
import { readPullRequestActivity } from '../activity/pull-request-activity.ts'
import { getCheckRunLogs } from '../checks/check-logs.ts'
import type { GitHubInstallations } from '../host/installations.ts'
import { accountOperations } from './accounts.ts'
import { commitOperations } from './commits.ts'
import { issueOperations } from './issues.ts'
import { mergeOperations } from './merges.ts'
import { pullRequestOperations } from './pull-requests.ts'
import { refOperations } from './refs.ts'
import { repositoryOperations } from './repositories.ts'
import { createRequesters, type GitHubCall, type GitHubRequests } from './requesters.ts'
import { searchOperations } from './searches.ts'
import { writeOperations } from './writes.ts'

/**
 * When two groups share a name, the later spread wins without an error, so names must be unique
 * across the groups.
 */
const operations = {
  ...accountOperations,
  ...repositoryOperations,
  ...refOperations,
  ...commitOperations,
  ...issueOperations,
  ...pullRequestOperations,
  ...searchOperations,
  ...mergeOperations,
  ...writeOperations,
  getCheckRunLogs,
  getPullRequestActivity: readPullRequestActivity,
}

/**
 * The client of GitHub and GitHub Enterprise Server. Every operation takes the call first: who asks, with which token,
 * at which installation. A read of what doesn't exist answers nothing; every other failure is a typed error.
 */
export type GitHubApi = {
  /**
   * Replaces the first parameter and keeps the rest, so a new operation gets its client type
   * without a declaration here.
   */
  [Name in keyof typeof operations]: (typeof operations)[Name] extends (
    github: GitHubRequests,
    ...args: infer Args
  ) => infer Answer
    ? (call: GitHubCall, ...args: Args) => Answer
    : never
}

export function createGitHubApi(context: ApiClientContext, installations: GitHubInstallations): GitHubApi {
  const requestsFor = createRequesters(context, installations)
  // As the wrapper is async, an error thrown while the requests are made reaches the caller as a
  // rejection, too.
  const bind =
    (operation: (github: GitHubRequests, ...args: never[]) => unknown) =>
    async (call: GitHubCall, ...args: never[]) =>
      operation(requestsFor(call), ...args)
  // The cast is needed because `Object.fromEntries` forgets which name belongs to which signature.
  return Object.fromEntries(Object.entries(operations).map(([name, operation]) => [name, bind(operation)])) as GitHubApi
}
