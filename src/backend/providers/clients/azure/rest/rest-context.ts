import { PromiseCache } from '#common/collections/promise-cache.ts'
import { isAzureCloudHost } from '#common/providers/addresses/hosts.ts'
import { encodePathSegment } from '#backend/providers/clients/core/addresses.ts'
import { authorizationHeader } from '#backend/providers/clients/core/authorization.ts'
import type { ProviderRequestFunction, ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import type { AzureTarget } from '../metadata/metadata-caches.ts'
import { azureCloudUrl } from '../model/addresses.ts'
import {
  type AzureResourceName,
  azureResources,
  type AzureRestResource,
  negotiateApiVersion,
  parseApiVersion,
  parseResourceLocations,
  type ResourceLocation,
} from './api-versions.ts'

/** What each server offers, by area and credential. The entries expire, so that an upgrade of the server is noticed. */
type AzureDiscoveryCache = PromiseCache<string, Map<string, ResourceLocation>>

export const createAzureDiscoveryCache = (): AzureDiscoveryCache =>
  new PromiseCache({ createTTL: 24 * 3_600_000, capacity: 256 })

/** One call's way to the cloud service or to a server: address, credential and the api-versions to speak. */
export interface AzureRestContext {
  /** The address above the organizations or collections, without a trailing slash. */
  baseUrl: string
  isCloud: boolean
  signal: AbortSignal | undefined
  /** A key that is the same for all calls to one address with one credential. */
  cacheKey: string
  collectionUrl(namespace: string): string
  targetOf(namespace: string): AzureTarget
  request: ProviderRequestFunction
  get<Body>(url: string): Promise<Body>
  /** Sends `body` as JSON. */
  send<Body>(method: string, url: string, body: unknown): Promise<Body>
  /** Where the server has a resource; undefined when it doesn't offer it. */
  getResource(namespace: string, resource: AzureResourceName, version?: string): Promise<AzureRestResource | undefined>
  requireResource(namespace: string, resource: AzureResourceName, version?: string): Promise<AzureRestResource>
  /**
   * This context with another signal, for a load that several callers share, and that must not end when the first of
   * them leaves.
   */
  withSignal(signal: AbortSignal | undefined): AzureRestContext
}

export type CreateRestContext = (options?: ProviderRequestOptions) => AzureRestContext

export function createAzureRestContext(
  send: ProviderRequestFunction,
  options: ProviderRequestOptions,
  discovery: AzureDiscoveryCache,
): AzureRestContext {
  const { signal } = options
  const baseUrl = (options.baseUrl ?? azureCloudUrl).replace(/\/+$/, '')
  const Authorization = authorizationHeader('azureDevOps', options)

  const context: AzureRestContext = {
    baseUrl,
    isCloud: isAzureCloudHost(new URL(baseUrl).hostname),
    signal,
    cacheKey: JSON.stringify([baseUrl, Authorization]),
    collectionUrl: (namespace) => `${baseUrl}/${encodePathSegment(namespace)}`,
    targetOf: (namespace) => ({ baseUrl, namespace, token: options.token, isPAT: options.isPAT ?? false }),
    request: (request) => send({ signal, ...request, headers: { ...request.headers, Authorization } }),
    get: async <Body>(url: string) => (await context.request<Body>({ url })).body,
    async send<Body>(method: string, url: string, body: unknown) {
      const headers = { 'Content-Type': 'application/json' }
      return (await context.request<Body>({ url, method, headers, body: JSON.stringify(body) })).body
    },

    async getResource(namespace, resource, version = azureResources[resource].version) {
      const requested = parseApiVersion(version)
      if (!requested) throw new Error(`'${version}' is no Azure DevOps REST version.`)
      const { id, area } = azureResources[resource]
      const url = `${context.collectionUrl(namespace)}/_apis/${area}`
      if (context.isCloud) return { apiVersion: version, projectScoped: area !== 'IMS' }

      const locations = await discovery.getOrCreate(
        JSON.stringify([url, Authorization]),
        async (_, loadSignal) =>
          parseResourceLocations((await context.request({ url, method: 'OPTIONS', signal: loadSignal })).body),
        { cancellation: signal },
      )
      const location = locations.get(id)
      return location && { apiVersion: negotiateApiVersion(requested, location), projectScoped: location.projectScoped }
    },

    async requireResource(namespace, resource, version) {
      const found = await context.getResource(namespace, resource, version)
      if (!found) throw new Error(`Azure DevOps REST resource ${resource} is unavailable.`)
      return found
    },

    withSignal: (other) => createAzureRestContext(send, { ...options, signal: other }, discovery),
  }
  return context
}
