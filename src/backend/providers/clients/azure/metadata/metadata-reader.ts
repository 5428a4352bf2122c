import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import type { AzureHtmlField } from '../model/descriptions.ts'
import {
  fetchBacklogConfiguration,
  fetchFieldCatalogue,
  fetchTypeStates,
  fetchWorkItemTypes,
} from '../rest/metadata-requests.ts'
import type { AzureRestContext } from '../rest/rest-context.ts'
import type { AzureProjectScope } from '../rest/work-item-requests.ts'
import type { AzureTypeStates, AzureWorkItemDescriptionsCache, AzureWorkItemStatesCache } from './metadata-caches.ts'

export interface AzureMetadataReader {
  getTypes(rest: AzureRestContext, scope: AzureProjectScope): Promise<string[]>
  getTypeStates(rest: AzureRestContext, scope: AzureProjectScope, type: string): Promise<AzureTypeStates>
  /**
   * The rich-text fields; empty when they can't be read, because a work item without its description is better than
   * none.
   */
  getHtmlFields(rest: AzureRestContext, namespace: string): Promise<AzureHtmlField[]>
}

/**
 * Reads an organization's types, states and fields. The app-level client and the provider facade share its two caches,
 * so that each process is read once for both.
 */
export function createAzureMetadataReader(
  states: AzureWorkItemStatesCache,
  descriptions: AzureWorkItemDescriptionsCache,
): AzureMetadataReader {
  const targetOf = (rest: AzureRestContext, { namespace, project }: AzureProjectScope) => ({
    ...rest.targetOf(namespace),
    project,
  })

  return {
    getTypes: (rest, scope) =>
      states.getTypes(
        targetOf(rest, scope),
        (signal) => fetchWorkItemTypes(rest.withSignal(signal), scope),
        rest.signal,
      ),

    getTypeStates: (rest, scope, type) =>
      states.getStates(
        targetOf(rest, scope),
        type,
        (signal) => fetchTypeStates(rest.withSignal(signal), scope, type),
        rest.signal,
        (signal) => fetchBacklogConfiguration(rest.withSignal(signal), scope),
      ),

    async getHtmlFields(rest, namespace) {
      try {
        return await descriptions.getFields(
          'azureDevOps',
          rest.targetOf(namespace),
          (signal) => fetchFieldCatalogue(rest.withSignal(signal), namespace),
          rest.signal,
        )
      } catch (err) {
        if (isCancellation(err) && rest.signal?.aborted) throw err
        Logger.warn(`Unable to read the Azure DevOps field catalog of '${namespace}': ${String(err)}`)
        return []
      }
    },
  }
}
