import { toError } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import { integrationIds, isSelfHostedIntegration, type IntegrationId } from '#common/providers/integration-ids.ts'
import type { IssueWriteInput, IssueWriteResult } from '#common/providers/issue-writes.ts'
import type { SettledResult } from '#common/providers/reads/settled-result.ts'
import type { _GitRemote } from '#backend/git/records/remote.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { routeWrite, type RoutedWrite, type WriteRoute } from '../github/write-routing.ts'
import { IntegrationReads } from '../reads/integration-reads.ts'
import { isGitHost, type ReadContext } from '../reads/read-context.ts'
import { notConnectedWarning } from '../reads/read-warnings.ts'
import { syncCloudIntegrations } from './cloud-sync.ts'
import type { IntegrationContext } from './context.ts'
import type { CheckedToken, IntegrationBase } from './integration-base.ts'
import { IntegrationRegistry } from './integration-registry.ts'
import type { ProviderSession } from './session.ts'
import { createTurns } from './turns.ts'

type Repository = NonNullable<NonNullable<_GitRemote['provider']>['repoDesc']>
/** The repositories that each integration is asked about; none for an account-wide read. */
type Scopes = Map<IntegrationBase, Repository[] | undefined>

/** The entry to all git hosts and trackers: their connections, and the reads that span several of them. */
export class IntegrationService extends IntegrationReads implements ReadContext {
  readonly #registry: IntegrationRegistry
  readonly #turns = createTurns()

  constructor(ctx: IntegrationContext) {
    super()
    this.#registry = new IntegrationRegistry(ctx)
  }

  protected get readContext(): ReadContext {
    return this
  }

  get(id: IntegrationId, domain?: string) {
    return this.#registry.get(id, domain)
  }

  getByRemote(remote: _GitRemote) {
    return this.#registry.getByRemote(remote)
  }

  getConfigured(id?: IntegrationId) {
    return this.#registry.configured.getConfigured(id)
  }

  getRemoteConfigs() {
    return this.#registry.ctx.config.getRemoteConfigs()
  }

  getProvidersApi() {
    return this.#registry.getProvidersApi()
  }

  dispose(): void {
    this.#registry.dispose()
  }

  /** One at a time, since a sync with an older list would remove what a newer one has added. */
  syncCloudIntegrations(force: boolean) {
    return this.#turns('cloud', () => syncCloudIntegrations(this.#registry, force))
  }

  /** Only the copies on this device go; the token service keeps the connections. */
  forgetCloudConnections(): Promise<void> {
    const { configured } = this.#registry
    return this.#turns('cloud', async () => {
      for (const { integrationId, id } of configured.getConfigured(undefined, { cloud: true }))
        await configured.deleteConnection(integrationId, id, true)
    })
  }

  async connectCloudIntegrations(
    options: { integrationIds?: IntegrationId[]; skipIfConnected?: boolean; skipPreSync?: boolean },
    source: string,
  ) {
    const { integrationIds: ids, skipIfConnected, skipPreSync } = options
    const { account, hooks } = this.#registry.ctx
    const listConnected = () => ids?.filter((id) => this.getConfigured(id).length > 0) ?? []
    hooks.connection.onStarted({ integrationIds: ids }, source)
    if (ids?.length && skipIfConnected && !skipPreSync) await this.syncCloudIntegrations(true)
    const before = listConnected()
    if (ids?.length && skipIfConnected && before.length === ids.length) return true
    if (!(await account.connect({ integrationIds: ids, source }))) return false
    const connected = await this.syncCloudIntegrations(true)
    hooks.connection.onCompleted({ integrationIds: ids, connectedIntegrationIds: connected && [...connected] }, source)
    return !ids || listConnected().some((id) => !before.includes(id))
  }

  async checkToken(id: IntegrationId, session: ProviderSession): Promise<CheckedToken> {
    const integration = await this.get(id, session.domain)
    if (!integration) throw new Error(`There is no integration for '${id}'`)
    return integration.checkToken(session)
  }

  mutateIssue(input: WriteRoute & IssueWriteInput): Promise<IssueWriteResult> {
    return routeWrite(this, input, (integration, expected) =>
      integration.mutateIssue(input.connectionId, input, expected),
    )
  }

  /** `write` hands `expected` on to the integration's write, which refuses an Enterprise Server without it. */
  withPullRequestWriteIntegration<Answer>(route: WriteRoute, write: RoutedWrite<Answer>) {
    return routeWrite(this, route, write)
  }

  async setPrimaryConnection(id: IntegrationId, connectionId: string): Promise<void> {
    const { authenticationService, configured } = this.#registry
    await this.#changeConnection(id, connectionId, async () => {
      if (!(await authenticationService.cloudIntegrations.setPrimaryConnection(connectionId))) {
        throw new Error(`Failed to set primary connection '${connectionId}' for '${id}'`)
      }
      await configured.setPrimaryConnection(id, connectionId)
    })
  }

  async deleteConnection(id: IntegrationId, connectionId: string): Promise<void> {
    const { authenticationService, configured } = this.#registry
    await this.#changeConnection(id, connectionId, async () => {
      if (!(await authenticationService.cloudIntegrations.disconnectConnection(connectionId))) {
        throw new Error(`Failed to delete connection '${connectionId}' for '${id}'`)
      }
      await configured.deleteConnection(id, connectionId, true)
    })
  }

  async forceRefreshIfRequested(
    integration: IntegrationBase,
    forceSync: boolean | undefined,
    connectionId?: string,
    { throwOnFailure = false } = {},
  ) {
    if (forceSync !== true) return
    const { authenticationService } = this.#registry
    try {
      const failure = connectionId ? undefined : await integration.syncCloudConnection('connected', true)
      if (failure) throw failure
      if (!connectionId) return
      integration.beginForcedRefresh(connectionId)
      const descriptor = { domain: integration.domain, connectionId, cloud: true }
      const signOutMark = authenticationService.getSignOutMark()
      if (await authenticationService.getSession(integration.id, descriptor, { sync: true, refetch: true })) return
      if (throwOnFailure) throw new Error('No refreshed provider session')
      await authenticationService.deleteSession(integration.id, descriptor, signOutMark)
    } catch (err) {
      if (throwOnFailure) throw err
    }
  }

  /** Nothing for a connection that is not configured, or that lies on another host than the one named. */
  async getIntegrationForRead(id: IntegrationId, connectionId?: string, domain?: string) {
    const record = this.#findConnection(id, connectionId, domain)
    return record && this.get(id, record.domain)
  }

  resolveDomainForRead(id: IntegrationId, connectionId?: string, domain?: string): string | undefined {
    return isSelfHostedIntegration(id)
      ? (this.#findConnection(id, connectionId, domain)?.domain ?? normalizeDomain(domain))
      : undefined
  }

  domainForRead(integration: IntegrationBase): string | undefined {
    return isSelfHostedIntegration(integration.id) ? integration.domain : undefined
  }

  earlyReturnConnectionWarnings(providerId: IntegrationId, connectionId?: string, domain?: string) {
    const fetchFailed = connectionId !== undefined || domain !== undefined
    const origin = { providerId, connectionId, domain: this.resolveDomainForRead(providerId, connectionId, domain) }
    return { warnings: fetchFailed ? [notConnectedWarning(origin)] : [], fetchFailed }
  }

  async getMyIssues(
    ids?: readonly IntegrationId[],
    { openRepositoriesOnly, cancellation }: { openRepositoriesOnly?: boolean; cancellation?: AbortSignal } = {},
  ) {
    const open = await this.#scopesOf(
      openRepositoriesOnly ? await this.#registry.ctx.repositories.getOpenRemotes() : [],
    )
    const scopes: Scopes = new Map()
    for (const { integrationId, domain } of (ids?.length ? ids : integrationIds).flatMap((id) =>
      this.getConfigured(id),
    )) {
      const integration = await this.get(integrationId, domain)
      if (integration && !(openRepositoriesOnly && isGitHost(integration) && !open.has(integration)))
        scopes.set(integration, open.get(integration))
    }
    return this.getMyIssuesCore(scopes, cancellation)
  }

  async getMyIssuesForRemotes(remotes: _GitRemote | _GitRemote[]) {
    return this.getMyIssuesCore(await this.#scopesOf([remotes].flat()))
  }

  async getMyPullRequestsForRemotes(remotes: _GitRemote | _GitRemote[]) {
    return gather(
      await this.#scopesOf([remotes].flat()),
      'Failed to get some pull requests',
      async (integration, repositories) =>
        isGitHost(integration) ? integration.searchMyPullRequests(repositories) : undefined,
    )
  }

  getMyIssuesCore(scopes: Scopes, cancellation?: AbortSignal) {
    return gather(scopes, 'Failed to get some issues', (integration, repositories) =>
      integration.searchMyIssuesResult(repositories, cancellation),
    )
  }

  async #scopesOf(remotes: _GitRemote[]): Promise<Scopes> {
    const scopes: Scopes = new Map()
    for (const remote of remotes) {
      const [integration, repository] = [await this.getByRemote(remote), remote.provider?.repoDesc]
      if (integration && repository) scopes.set(integration, [...(scopes.get(integration) ?? []), repository])
    }
    return scopes
  }

  #findConnection(id: IntegrationId, connectionId?: string, domain?: string) {
    const records = this.#registry.configured.getConfigured(id, { domain })
    return connectionId
      ? records.find((record) => record.id === connectionId)
      : (records.find(({ primary }) => primary) ?? records[0])
  }

  #changeConnection(id: IntegrationId, connectionId: string, change: () => Promise<void>) {
    return this.#turns('cloud', async () => {
      const record = this.#findConnection(id, connectionId)
      if (!record) throw new Error(`Connection '${connectionId}' is not configured for '${id}'`)
      await change()
      for (const integration of this.#registry.built(id, record.domain)) await integration.switchConnection()
    })
  }
}

/** One integration's failure never loses the answers of the others. */
async function gather<Item>(
  scopes: Scopes,
  failureText: string,
  read: (
    integration: IntegrationBase,
    repositories: Repository[] | undefined,
  ) => Promise<SettledResult<Item[] | undefined>>,
) {
  if (scopes.size === 0) return undefined
  const start = performance.now()
  const outcomes = await mapSettledWithConcurrency([...scopes], providerConcurrency, (scope) => read(...scope))
  const results = outcomes.map((outcome): SettledResult<Item[] | undefined> =>
    outcome.status === 'fulfilled' ? outcome.value : { error: toError(outcome.reason) },
  )
  const errors = results.flatMap((result) => result?.error ?? [])
  const error = errors.length > 1 ? new AggregateError(errors, failureText) : errors[0]
  return { value: results.flatMap((result) => result?.value ?? []), error, duration: performance.now() - start }
}
