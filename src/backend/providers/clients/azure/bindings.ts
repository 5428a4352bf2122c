/*
 * Connects a single Azure DevOps provider object to the function names that the facade calls. The
 * cloud and the server entry share that object and all bindings but one: a user's resources are
 * organizations in the cloud and collections on a server.
 */
import type { ProviderApiConfig } from '../core/request.ts'
import type { BindingsById, ProviderBindings } from '../facade/descriptor.ts'
import { createAzureDevOpsProviderApi } from './provider/azure-devops-provider-api.ts'

/**
 * The keys are the merge methods callers pass in, the values the strategies handed to the
 * provider.
 */
const mergeStrategies = { merge: 'MERGE_COMMIT', squash: 'SQUASH', rebase: 'REBASE' }

export function bindAzureDevOps(config: ProviderApiConfig): BindingsById {
  const provider = createAzureDevOpsProviderApi(config)
  // The methods are passed on as plain functions, so each is bound; without `bind` they would lose
  // `this` when called.
  const shared: ProviderBindings = {
    provider,
    getRepoOfProjectFn: provider.getRepo.bind(provider),
    getCurrentUserFn: provider.getCurrentUser.bind(provider),
    getCurrentUserForInstanceFn: provider.getCurrentUserForInstance.bind(provider),
    getAzureProjectsForResourceFn: provider.getAzureProjects.bind(provider),
    getPullRequestsForReposFn: provider.getPullRequestsForRepos.bind(provider),
    getPullRequestsForRepoFn: provider.getPullRequestsForRepo.bind(provider),
    getPullRequestForRepoFn: provider.getPullRequestForRepo.bind(provider),
    getPullRequestsForAzureProjectsFn: provider.getPullRequestsForProjects.bind(provider),
    getPullRequestsForAzureProjectFn: provider.getPullRequestsForProject.bind(provider),
    getIssuesForAzureProjectFn: provider.getIssuesForAzureProject.bind(provider),
    getReposForAzureProjectFn: provider.getReposForAzureProject.bind(provider),
    getReposForAzureOrganizationFn: provider.getReposForAzureOrganization.bind(provider),
    // `squash` becomes `SQUASH`. An absent method stays undefined instead of being looked up,
    // which leaves the choice to the provider.
    mergePullRequestFn: ({ pullRequest, mergeMethod }, options) =>
      provider.mergePullRequest({ pullRequest, mergeStrategy: mergeMethod && mergeStrategies[mergeMethod] }, options),
  }
  return {
    azureDevOps: { ...shared, getAzureResourcesForUserFn: provider.getOrgsForUser.bind(provider) },
    'azure-devops-server': { ...shared, getAzureResourcesForUserFn: provider.getCollectionsForUser.bind(provider) },
  }
}
