/*
 * Merges GitHub's reads and writes into one provider and fits it to the names and arguments of the
 * facade. The merged functions take a connection as their first argument; binding them to
 * `connect` leaves methods that take their own argument and the request options. Those options go
 * to `createConnections`, which resolves the address, credential and headers from them and
 * `config`. `bindGitHub` sits on top and reshapes arguments where the facade's differ from the
 * provider's.
 */
import { bindMethods, type BoundMethods } from '#backend/providers/clients/core/bind-methods.ts'
import type { ProviderApiConfig, ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import type { BindingsById, ProviderBindings } from '#backend/providers/clients/facade/descriptor.ts'
import type { GitHubInstallations } from '../host/installations.ts'
import { accountReads } from './account-reads.ts'
import { branchWrites } from './branch-writes.ts'
import { createConnections } from './connection.ts'
import { itemWrites } from './item-writes.ts'
import { pullRequestReads } from './pull-request-reads.ts'
import { repositoryReads } from './repository-reads.ts'
import { reviewWrites } from './review-writes.ts'
import { searchReads } from './searches.ts'

/**
 * On equal names the later group wins silently, so a name must be unique across the groups.
 * `GitHubProviderApi` takes its methods from this object's type.
 */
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
  /** The server's version as major, minor and patch. */
  getEnterpriseVersion(options?: GitHubRequestOptions): Promise<number[] | null>
}

export function createGitHubProviderApi(
  config: ProviderApiConfig,
  installations: GitHubInstallations,
): GitHubProviderApi {
  const connect = createConnections(config, installations)
  return {
    ...bindMethods(methods, connect),
    async getEnterpriseVersion(options) {
      const version = await connect(options).getEnterpriseVersion()
      // `3.15.2` becomes [3, 15, 2], and a fourth part would be cut off. Without a version the
      // answer is null, not an empty list.
      return version?.split('.', 3).map((part) => Number.parseInt(part, 10)) ?? null
    },
  }
}

export function bindGitHub(
  config: ProviderApiConfig,
  { gitHubInstallations }: { gitHubInstallations: GitHubInstallations },
): BindingsById {
  const provider = createGitHubProviderApi(config, gitHubInstallations)
  // Methods handed over by reference are not called on `provider`, so they must not rely on
  // `this`.
  const bindings: ProviderBindings = {
    provider,
    getCurrentUserFn: (_, options) => provider.getCurrentUser({}, options),
    getOrgsForCurrentUserFn: provider.getOrgsForCurrentUser,
    getRepoFn: provider.getRepo,
    getReposForCurrentUserFn: provider.getReposForCurrentUser,
    getReposForOrgFn: ({ org, page }, options) => provider.getReposForOrg({ orgName: org, page }, options),
    getPullRequestForRepoFn: provider.getPullRequestForRepo,
    // The provider searches lists of repositories, so a single one goes in as a list of one.
    getPullRequestsForRepoFn: ({ repo, ...input }, options) =>
      provider.getPullRequestsForRepos({ ...input, repos: [repo] }, options),
    getPullRequestsForReposFn: provider.getPullRequestsForRepos,
    getPullRequestsForUserFn: provider.getPullRequestsAssociatedWithUser,
    getIssuesForRepoFn: ({ repo, ...input }, options) =>
      provider.getIssuesForRepos({ ...input, repos: [repo] }, options),
    getIssuesForReposFn: ({ repos = [], ...input }, options) =>
      provider.getIssuesForRepos({ ...input, repos }, options),
  }
  // Both ids share one object; the address comes from the configuration and options, not from the
  // id.
  return { github: bindings, 'cloud-github-enterprise': bindings }
}
