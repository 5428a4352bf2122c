import { bindMethods, type BoundMethods } from '#backend/providers/clients/core/bind-methods.ts'
import type { ProviderApiConfig, ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import type { BindingsById, ProviderBindings } from '#backend/providers/clients/facade/descriptor.ts'
import { accountReads } from './account-reads.ts'
import { branchWrites } from './branch-writes.ts'
import { createConnections, type GitHubConnection } from './connection.ts'
import { itemWrites } from './item-writes.ts'
import { pullRequestReads } from './pull-request-reads.ts'
import { repositoryReads } from './repository-reads.ts'
import { reviewWrites } from './review-writes.ts'
import { searchReads } from './searches.ts'

const methods = {
  ...accountReads,
  ...repositoryReads,
  ...pullRequestReads,
  ...searchReads,
  ...itemWrites,
  ...reviewWrites,
  ...branchWrites,
}

export type GitHubRequestOptions = ProviderRequestOptions

/** GitHub and GitHub Enterprise Server for the facade. Every method takes an input record and the request options. */
export type GitHubProviderApi = BoundMethods<typeof methods> & {
  getEnterpriseVersion(options?: GitHubRequestOptions): ReturnType<GitHubConnection['getEnterpriseVersion']>
}

export function createGitHubProviderApi(config: ProviderApiConfig): GitHubProviderApi {
  const connect = createConnections(config)
  return {
    ...bindMethods(methods, connect),
    getEnterpriseVersion: (options) => connect(options).getEnterpriseVersion(),
  }
}

export function bindGitHub(config: ProviderApiConfig): BindingsById {
  const provider = createGitHubProviderApi(config)
  const bindings: ProviderBindings = {
    provider,
    getCurrentUserFn: (_, options) => provider.getCurrentUser({}, options),
    getOrgsForCurrentUserFn: provider.getOrgsForCurrentUser,
    getRepoFn: provider.getRepo,
    getReposForCurrentUserFn: provider.getReposForCurrentUser,
    getReposForOrgFn: ({ org, page }, options) => provider.getReposForOrg({ orgName: org, page }, options),
    getPullRequestForRepoFn: provider.getPullRequestForRepo,
    getPullRequestsForRepoFn: ({ repo, ...input }, options) =>
      provider.getPullRequestsForRepos({ ...input, repos: [repo] }, options),
    getPullRequestsForReposFn: provider.getPullRequestsForRepos,
    getPullRequestsForUserFn: provider.getPullRequestsAssociatedWithUser,
    getIssuesForRepoFn: ({ repo, ...input }, options) =>
      provider.getIssuesForRepos({ ...input, repos: [repo] }, options),
    getIssuesForReposFn: ({ repos = [], ...input }, options) =>
      provider.getIssuesForRepos({ ...input, repos }, options),
  }
  return { github: bindings, 'cloud-github-enterprise': bindings }
}
