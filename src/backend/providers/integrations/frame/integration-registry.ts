/*
 * Builds integration objects on demand and shares one instance per id and host among its callers.
 * A remote is first placed on an id and domain, then goes through the same lookup as a direct
 * request. Session changes announced by the configured connections are passed on to the instances
 * that exist by then. Disposal can fall between any two awaits, so the asynchronous paths check
 * for it again before they create something.
 */
import { EventEmitter } from 'node:events'
import type { _GitRemote } from '#backend/git/records/remote.ts'
import { CancellationError } from '#common/async/cancellation.ts'
import { PromiseCache } from '#common/collections/promise-cache.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import { isSelfHostedIntegration, isTrackerIntegration, type IntegrationId } from '#common/providers/integration-ids.ts'
import { normalizeRemoteProviderKind, remoteKindsByIntegration } from '#common/providers/remote-kinds.ts'
import { toTokenWithInfo } from '#backend/providers/clients/core/token.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import { createIntegrationApis } from '../apis/integration-apis.ts'
import { createAuthenticationService, type AuthenticationService } from './authentication-service.ts'
import { ConfiguredIntegrationService } from './configured-connections.ts'
import type { IntegrationContext, RemoteConfig } from './context.ts'
import type { IntegrationBase } from './integration-base.ts'
import { integrationKinds } from './integration-kinds.ts'
import type { ConnectionState, IntegrationServices } from './integration-sessions.ts'
import { placeRemote } from './remote-connections.ts'
import { domainsMatch } from './session.ts'

const connectionStateDelayMs = 250

/**
 * Creates the integration for an id, and for a self-hosted kind also a domain, when it is first needed, and keeps it.
 */
export class IntegrationRegistry implements IntegrationServices {
  readonly ctx: IntegrationContext
  readonly configured: ConfiguredIntegrationService
  readonly authenticationService: AuthenticationService
  readonly events = new EventEmitter<{ connectionState: [{ key: string; reason: ConnectionState }] }>()
  /**
   * Keyed by id and host, such as 'github:' for a kind without a host of its own, or
   * 'jira-server:' followed by the host.
   */
  readonly #integrations = new Map<string, IntegrationBase>()
  /**
   * Holds the promise rather than the finished facade, so callers that arrive during the import
   * share one facade.
   */
  readonly #facade = new PromiseCache<'api', ProvidersApi>()
  #isDisposed = false

  constructor(ctx: IntegrationContext) {
    this.ctx = ctx
    const configured = (this.configured = new ConfiguredIntegrationService(ctx.storage))
    this.authenticationService = createAuthenticationService({
      ctx,
      configured,
      apis: createIntegrationApis(ctx),
      resolveRemote: (remote) => this.resolveRemote(remote),
    })
    // When a connection moves from host A to host B, the instance for B gets the new session and
    // the one for A drops the old. If the host stays the same, the first branch applies and
    // nothing is removed.
    configured.on('willChangeSession', ({ integrationId, session, previousDomain }) => {
      for (const integration of this.built(integrationId)) {
        const isOn = (domain: string | undefined) => domainsMatch(integrationId, integration.domain, domain)
        if (isOn(session.domain)) integration.onSessionPublishing({ session, connectionId: session.id })
        else if (previousDomain && isOn(previousDomain)) integration.onSessionsRemoving(session.id, session.cloud)
      }
    })
    configured.on('willRemoveSessions', ({ integrationId, connectionId, cloud, domain }) => {
      for (const integration of this.built(integrationId, domain)) integration.onSessionsRemoving(connectionId, cloud)
    })
  }

  /**
   * Finds instances without creating any. The result is a new array, so a caller may await between
   * its items while the map changes.
   */
  built(id: IntegrationId, domain?: string): IntegrationBase[] {
    return [...this.#integrations.values()].filter(
      (each) => each.id === id && (domain === undefined || domainsMatch(id, each.domain, domain)),
    )
  }

  /**
   * The integration for an id. Without a domain, a self-hosted kind means the host of its primary connection; undefined
   * when it has none.
   */
  async get(id: IntegrationId, domain?: string): Promise<IntegrationBase | undefined> {
    // Kinds that aren't self-hosted get an empty host whatever domain is given, so they have a
    // single instance each.
    const host = isSelfHostedIntegration(id)
      ? normalizeDomain(domain ?? this.configured.getConfigured(id).find(({ primary }) => primary)?.domain)
      : ''
    // The test is for undefined because the empty host is a valid value here.
    if (host === undefined || this.#isDisposed) return undefined
    const Kind = await integrationKinds[id]?.()
    // The import may outlast the registry. An instance added after disposal would never be
    // disposed, as that loop has already run.
    if (!Kind || this.#isDisposed) return undefined
    const key = `${id}:${host}`
    // Two calls may have waited for the same import. Nothing is awaited between this check and the
    // insertion, so the second call finds the instance of the first.
    if (!this.#integrations.has(key)) this.#integrations.set(key, new Kind(this, id, host))
    return this.#integrations.get(key)
  }

  /** The integration to which a remote belongs, and the repository as that integration names it. */
  async resolveRemote(remote: _GitRemote) {
    const place = placeRemote(remote, this.configured.getConfigured())
    const integration = place && (await this.get(place.id, place.domain))
    return integration && { ...place, integration }
  }

  getProvidersApi(): Promise<ProvidersApi> {
    return this.#facade.getOrCreate('api', async () => {
      const { ProvidersApi } = await import('#backend/providers/clients/facade/providers-api.ts')
      // Rejects instead of building a facade that nothing would dispose.
      if (this.#isDisposed) throw new CancellationError()
      const { azureWorkItemStates, azureWorkItemDescriptions, gitHubInstallations } = this.authenticationService.apis
      return new ProvidersApi({
        http: this.ctx.http,
        azureWorkItemTypeStates: azureWorkItemStates,
        azureWorkItemDescriptions,
        gitHubInstallations,
        // The facade asks for a token through this callback, so each call goes through the
        // authentication service and can get a newer session.
        getProviderToken: async (id, connectionId) => {
          const session = await this.authenticationService.getSession(id, { connectionId })
          return session && toTokenWithInfo(id, session)
        },
      })
    })
  }

  ignoreSSLErrors({ id, domain }: { id: IntegrationId; domain?: string }): boolean {
    const kind = remoteKindsByIntegration[id]
    if (!kind || !domain) return false
    // The first config that fits decides. If it leaves the setting out, the answer is false even
    // when a later one for the same domain sets it.
    const fits = (config: RemoteConfig) =>
      normalizeRemoteProviderKind(config.type) === kind && namesDomain(config, domain)
    return this.ctx.config.getRemoteConfigs().find(fits)?.ignoreSSLErrors ?? false
  }

  didChangeConnection({ id, key, reason }: { id: IntegrationId; key: string; reason: ConnectionState }): void {
    this.ctx.hooks.connection.onStateChanged({
      id,
      key,
      connected: reason === 'connected',
      kind: isTrackerIntegration(id) ? 'issue' : 'hosting',
    })
    // The hook above is told at once, the listeners 250 ms later. Without unref, a pending timer
    // would keep the process alive.
    setTimeout(() => this.events.emit('connectionState', { key, reason }), connectionStateDelayMs).unref()
  }

  dispose(): void {
    if (this.#isDisposed) return
    // Set before the cleanup, so that lookups still waiting for an import stop when they resume.
    this.#isDisposed = true
    for (const integration of this.#integrations.values()) integration.dispose()
    this.#integrations.clear()
    this.configured.removeAllListeners()
    this.events.removeAllListeners()
    this.authenticationService.apis[Symbol.dispose]()
    // Read before the cache is cleared, which would lose the promise. A facade still loading is
    // disposed once it arrives, and the empty handler absorbs a failed or cancelled load.
    this.#facade.get('api')?.then(
      (api) => api.dispose(),
      () => {},
    )
    this.#facade.clear()
  }
}

/**
 * A config with a domain is judged by that alone; its pattern counts only when the domain is
 * missing or empty.
 */
function namesDomain({ domain, regex }: RemoteConfig, wanted: string): boolean {
  if (domain) return domain === wanted
  try {
    // An invalid pattern makes the constructor throw. That counts as no match, so the search goes
    // on to the next config.
    return regex !== undefined && new RegExp(regex, 'i').test(wanted)
  } catch {
    return false
  }
}
