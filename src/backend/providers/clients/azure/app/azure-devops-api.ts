/*
 * Assembles the client from five groups of lookups. Each group receives `restOf`, which turns a
 * call into a REST context sending through the shared frame; the work item groups also share one
 * metadata reader. The frame, the discovery cache and the reader are created once per client, so
 * what they keep carries over from call to call.
 */
import type { ProviderRequestFunction } from '#backend/providers/clients/core/request.ts'
import { createClientFrame } from '#backend/providers/clients/frame/client-frame.ts'
import type { ApiClientContext } from '#backend/providers/clients/frame/context.ts'
import type { AzureWorkItemDescriptionsCache, AzureWorkItemStatesCache } from '../metadata/metadata-caches.ts'
import { createAzureMetadataReader } from '../metadata/metadata-reader.ts'
import { createAzureDiscoveryCache, createAzureRestContext } from '../rest/rest-context.ts'
import type { RestOfCall } from './call.ts'
import { azurePullRequestLookups } from './pull-requests.ts'
import { azureRepositoryLookups } from './repositories.ts'
import { azureServerLookups } from './server.ts'
import { azureWorkItemSearch } from './work-item-search.ts'
import { azureWorkItemLookups } from './work-items.ts'

export type AzureDevOpsApi = ReturnType<typeof createAzureDevOpsApi>

/** Reads Azure DevOps for the two Azure integrations, and answers Orvane's own models. */
export function createAzureDevOpsApi(
  context: ApiClientContext,
  states: AzureWorkItemStatesCache,
  descriptions: AzureWorkItemDescriptionsCache,
) {
  const frame = createClientFrame(context, 'azureDevOps')
  const discovery = createAzureDiscoveryCache()
  const metadata = createAzureMetadataReader(states, descriptions)

  // The signal of the single request replaces that of the call, so a lookup can run under a signal
  // of its own, as the cached fork lookup does. `isPAT` is set for cloud and server calls alike.
  const restOf: RestOfCall = (call) => {
    const send: ProviderRequestFunction = ({ url, signal, ...init }) =>
      frame.requestWithHeaders({ ...call, signal }, url, init)
    const options = { baseUrl: call.baseUrl, token: call.session.accessToken, isPAT: true, signal: call.signal }
    return createAzureRestContext(send, options, discovery)
  }

  return {
    ...azurePullRequestLookups(restOf),
    ...azureRepositoryLookups(restOf),
    ...azureServerLookups(restOf),
    ...azureWorkItemLookups(restOf, metadata),
    ...azureWorkItemSearch(restOf, metadata),
  }
}
