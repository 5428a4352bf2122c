/*
 * Connects the shared provider functions to the Bitbucket Cloud and Bitbucket Server APIs, both
 * built from the same config. Where an API method takes the shared input as it is, it is bound
 * directly; elsewhere a small arrow function renames or translates fields first.
 */
import type { ProviderApiConfig } from '../core/request.ts'
import type { BindingsById } from '../facade/descriptor.ts'
import { createBitbucketProviderApi } from './provider/bitbucket-provider-api.ts'
import { createBitbucketServerProviderApi } from './provider/bitbucket-server-provider-api.ts'

/**
 * Bitbucket's names for the ways to merge. A rebase must leave no merge commit, so it is requested as the strategy that
 * fails before it would make one.
 */
const cloudStrategies = { merge: 'MERGE_COMMIT', squash: 'SQUASH', rebase: 'FAST_FORWARD' }
/**
 * The keys have to match those of the cloud table, because both are indexed with the same shared
 * merge method. `no-ff` makes a merge commit even where a fast-forward would be possible.
 */
const serverStrategies = { merge: 'no-ff', squash: 'squash', rebase: 'rebase-ff-only' }

export function bindBitbucket(config: ProviderApiConfig): BindingsById {
  const cloud = createBitbucketProviderApi(config)
  const server = createBitbucketServerProviderApi(config)
  // The methods are bound because they are called as plain functions and would otherwise lose
  // their `this`.
  return {
    bitbucket: {
      provider: cloud,
      getCurrentUserFn: cloud.getCurrentUser.bind(cloud),
      getRepoFn: cloud.getRepo.bind(cloud),
      getReposForCurrentUserFn: cloud.getReposForCurrentUser.bind(cloud),
      getReposForOrgFn: ({ org, page }, options) => cloud.getReposForWorkspace({ workspace: org, page }, options),
      getBitbucketResourcesForCurrentUserFn: cloud.getWorkspacesForCurrentUser.bind(cloud),
      getBitbucketPullRequestsAuthoredByUserForWorkspaceFn: cloud.getPullRequestsForUserAndWorkspace.bind(cloud),
      getPullRequestsForRepoFn: cloud.getPullRequestsForRepo.bind(cloud),
      getPullRequestsForReposFn: cloud.getPullRequestsForRepos.bind(cloud),
      // Without a merge method the strategy stays undefined. With 'squash' it becomes 'SQUASH'
      // here and 'squash' on the server.
      mergePullRequestFn: ({ pullRequest, mergeMethod }, options) =>
        cloud.mergePullRequest({ pullRequest, mergeStrategy: mergeMethod && cloudStrategies[mergeMethod] }, options),
    },
    'bitbucket-server': {
      provider: server,
      getCurrentUserFn: server.getCurrentUser.bind(server),
      getRepoFn: server.getRepo.bind(server),
      getBitbucketServerPullRequestsForCurrentUserFn: server.getPullRequestsForCurrentUser.bind(server),
      // The server API takes the requested reviewer as `reviewerLogin`, so the login is copied to
      // that name. It overrides a `reviewerLogin` already in the input, even when
      // `reviewRequestedLogin` is undefined.
      getPullRequestsForRepoFn: (input, options) =>
        server.getPullRequestsForRepo({ ...input, reviewerLogin: input.reviewRequestedLogin }, options),
      getPullRequestsForReposFn: (input, options) =>
        server.getPullRequestsForRepos({ ...input, reviewerLogin: input.reviewRequestedLogin }, options),
      mergePullRequestFn: ({ pullRequest, mergeMethod }, options) =>
        server.mergePullRequest(
          { pullRequest, mergeStrategyId: mergeMethod && serverStrategies[mergeMethod] },
          options,
        ),
    },
  }
}
