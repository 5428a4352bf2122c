import type { ProviderApiConfig } from '../core/request.ts'
import type { BindingsById, ProviderBindings } from '../facade/descriptor.ts'
import { createAzureDevOpsProviderApi } from './provider/azure-devops-provider-api.ts'

const mergeStrategies = { merge: 'MERGE_COMMIT', squash: 'SQUASH', rebase: 'REBASE' }

export function bindAzureDevOps(config: ProviderApiConfig): BindingsById {
  const provider = createAzureDevOpsProviderApi(config)
  const shared: ProviderBindings = {
    provider,
    getRepoOfProjectFn: provider.getRepo,
    getCurrentUserFn: provider.getCurrentUser,
    getCurrentUserForInstanceFn: provider.getCurrentUserForInstance,
    getAzureProjectsForResourceFn: provider.getAzureProjects,
    getPullRequestsForReposFn: provider.getPullRequestsForRepos,
    getPullRequestsForRepoFn: provider.getPullRequestsForRepo,
    getPullRequestForRepoFn: provider.getPullRequestForRepo,
    getPullRequestsForAzureProjectsFn: provider.getPullRequestsForProjects,
    getPullRequestsForAzureProjectFn: provider.getPullRequestsForProject,
    getIssuesForAzureProjectFn: provider.getIssuesForAzureProject,
    getReposForAzureProjectFn: provider.getReposForAzureProject,
    mergePullRequestFn: ({ pullRequest, mergeMethod }, options) =>
      provider.mergePullRequest({ pullRequest, mergeStrategy: mergeMethod && mergeStrategies[mergeMethod] }, options),
  }
  return {
    azureDevOps: { ...shared, getAzureResourcesForUserFn: provider.getOrgsForUser },
    'azure-devops-server': { ...shared, getAzureResourcesForUserFn: provider.getCollectionsForUser },
  }
}
