/*
 * Puts the provider API together from groups of operations on accounts, repositories, pull
 * requests, comments and work items. The groups share one factory, which combines the fixed
 * configuration with the options of each call into a REST context. The results are spread into a
 * single object, so a method in a later group would replace one of the same name in an earlier
 * group.
 */
import { type ProviderApiConfig, resolveRequestOptions } from '#backend/providers/clients/core/request.ts'
import { createAzureDiscoveryCache, createAzureRestContext, type CreateRestContext } from '../rest/rest-context.ts'
import { azureAccountReads } from './accounts.ts'
import { azurePullRequestComments } from './pull-request-comments.ts'
import { azurePullRequestReads } from './pull-request-reads.ts'
import { azurePullRequestWrites } from './pull-request-writes.ts'
import { azureRepositoryReads } from './repositories.ts'
import { azureWorkItemOperations } from './work-items.ts'

export type AzureDevOpsProviderApi = ReturnType<typeof createAzureDevOpsProviderApi>

/** The REST API of the cloud service and of every server. The token and the address come with each call. */
export function createAzureDevOpsProviderApi(config: ProviderApiConfig) {
  // Made once for each API object and given to every context, so that calls can share what was
  // discovered.
  const discovery = createAzureDiscoveryCache()
  const createRestApiContext: CreateRestContext = (options) =>
    createAzureRestContext(config.request, resolveRequestOptions(config, options), discovery)
  // Held in a constant because the comment operations call its getCurrentUserId, and so use the
  // same id cache.
  const accounts = azureAccountReads(config, createRestApiContext)

  return {
    createRestApiContext,
    ...accounts,
    ...azureRepositoryReads(createRestApiContext),
    ...azurePullRequestReads(createRestApiContext),
    ...azurePullRequestWrites(createRestApiContext),
    ...azurePullRequestComments(createRestApiContext, (namespace, options) =>
      accounts.getCurrentUserId(namespace, options),
    ),
    ...azureWorkItemOperations(createRestApiContext),
  }
}
