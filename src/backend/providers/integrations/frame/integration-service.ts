/*
 * Turns remotes or configured connections into scopes, reads the scopes side by side, and joins
 * the answers into one result with the errors beside it. The integrations come from a registry
 * that this service owns and disposes. Changes to the stored cloud connections share one queue, so
 * a sync, a deletion and a change of the primary connection don't overlap. Reads don't enter that
 * queue.
 */
import { toError } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import { integrationIds, isSelfHostedIntegration, type IntegrationId } from '#common/providers/integration-ids.ts'
import type { IssueWriteInput, IssueWriteResult } from '#common/providers/issue-writes.ts'
import type { SettledResult } from '#common/providers/reads/settled-result.ts'
import type { _GitRemote } from '#backend/git/records/remote.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import type { GitHostIntegration } from '../git-host/git-host-integration.ts'
import { routeWrite, type RoutedWrite, type WriteRoute } from '../github/write-routing.ts'
import { IntegrationReads } from '../reads/integration-reads.ts'
import { isGitHost, type ReadContext } from '../reads/read-context.ts'
import { notConnectedWarning } from '../reads/read-warnings.ts'
import { syncCloudIntegrations } from './cloud-sync.ts'
import type { IntegrationContext } from './context.ts'
import type { CheckedToken, IntegrationBase } from './integration-base.ts'
import { IntegrationRegistry } from './integration-registry.ts'
import type { ConnectionState } from './integration-sessions.ts'
import type { RemoteRepository } from './remote-connections.ts'
import type { ProviderSession } from './session.ts'
import { createTurns } from './turns.ts'

/** An integration and what to read of it. Without repositories the read covers the whole account. */
interface Scope {
  integration: IntegrationBase
  repositories?: RemoteRepository[]
  /**
   * Set for scopes made from remotes, where two connections of one integration give two scopes.
   * Scopes for a whole account leave it out.
   */
  connectionId?: string
}

type PullRequestOptions = Parameters<GitHostIntegration['searchMyPullRequests']>[2]

/**
 * The entry to all git hosts and trackers: it manages their connections, and runs the reads that span several of them.
 */
export class IntegrationService extends IntegrationReads implements ReadContext {
  readonly #registry: IntegrationRegistry
  /**
   * Every use in this class has the key 'cloud', which is what makes the different kinds of change
   * wait for each other.
   */
  readonly #turns = createTurns()

  constructor(ctx: IntegrationContext) {
    super()
    this.#registry = new IntegrationRegistry(ctx)
  }

  /**
   * The service is its own read context, so the inherited reads come back to the methods of this
   * class.
   */
  protected get readContext(): ReadContext {
    return this
  }

  get(id: IntegrationId, domain?: string) {
    return this.#registry.get(id, domain)
  }

  async getByRemote(remote: _GitRemote) {
    return (await this.#registry.resolveRemote(remote))?.integration
  }

  /**
   * Finds the integration of a remote, and the repository, which can't be told from a self-hosted server's address
   * alone.
   */
  resolveRemote(remote: _GitRemote) {
    return this.#registry.resolveRemote(remote)
  }

  onDidChangeConnectionState(listener: (change: { key: string; reason: ConnectionState }) => void): () => void {
    this.#registry.events.on('connectionState', listener)
    // The returned function removes this listener; callers have to keep it to unsubscribe.
    return () => void this.#registry.events.off('connectionState', listener)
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

  /**
   * Updates the connections from the token service. This runs one at a time, because an update with an older list would
   * remove what a newer one has added.
   */
  syncCloudIntegrations(force: boolean) {
    return this.#turns('cloud', () => syncCloudIntegrations(this.#registry, force))
  }

  /** Deletes the copies of the connections on this device. The token service keeps the connections. */
  forgetCloudConnections(): Promise<void> {
    const { configured } = this.#registry
    // Shares its key with the sync, so the list read here can't change through a sync halfway
    // through the loop. Unlike deleteConnection below, it makes no call to the token service.
    return this.#turns('cloud', async () => {
      for (const { integrationId, id } of configured.getConfigured(undefined, { cloud: true }))
        await configured.deleteConnection(integrationId, id, true)
    })
  }

  /**
   * Resolves to true without ids once the account step and the sync are done. With ids, at least
   * one must be newly connected: if GitHub was connected before and Jira is added, the answer is
   * true; if still only GitHub is connected, it is false.
   */
  async connectCloudIntegrations(
    options: { integrationIds?: IntegrationId[]; skipIfConnected?: boolean; skipPreSync?: boolean },
    source: string,
  ) {
    const { integrationIds: ids, skipIfConnected, skipPreSync } = options
    const { account, hooks } = this.#registry.ctx
    hooks.connection.onStarted({ integrationIds: ids }, source)
    // Syncing first lets the check below see connections that were added elsewhere. A caller with
    // a current list can skip it.
    if (ids?.length && skipIfConnected && !skipPreSync) await this.syncCloudIntegrations(true)
    const before = await this.#listConnected(ids)
    // All requested ids must be connected to stop here. With one of two connected, the account
    // step still runs for both.
    if (ids?.length && skipIfConnected && before.length === ids.length) return true
    if (!(await account.connect({ integrationIds: ids, source }))) return false
    // The account step doesn't change the records on this device. This sync brings the new
    // connections in, so it must come before the second listing.
    const connected = await this.syncCloudIntegrations(true)
    hooks.connection.onCompleted({ integrationIds: ids, connectedIntegrationIds: connected && [...connected] }, source)
    return !ids || (await this.#listConnected(ids)).some((id) => !before.includes(id))
  }

  async checkToken(id: IntegrationId, session: ProviderSession): Promise<CheckedToken> {
    // The session's domain picks the host. For a self-hosted kind without one, the registry falls
    // back to the host of the primary connection.
    const integration = await this.get(id, session.domain)
    if (!integration) throw new Error(`There is no integration for '${id}'`)
    return integration.checkToken(session)
  }

  /**
   * The input serves twice: as the route that selects the integration, and as the content of the
   * write.
   */
  mutateIssue(input: WriteRoute & IssueWriteInput): Promise<IssueWriteResult> {
    return routeWrite(this, input, (integration, expected) =>
      integration.mutateIssue(input.connectionId, input, expected),
    )
  }

  /**
   * Runs a write through a named connection. `write` must pass `expected` on to the integration, which refuses a write
   * to an Enterprise Server without it.
   */
  withPullRequestWriteIntegration<Answer>(route: WriteRoute, write: RoutedWrite<Answer>) {
    return routeWrite(this, route, write)
  }

  async setPrimaryConnection(id: IntegrationId, connectionId: string): Promise<void> {
    const { authenticationService, configured } = this.#registry
    await this.#changeConnection(id, connectionId, async () => {
      // The token service goes first. If it refuses, the error leaves the local record as it was,
      // and no integration is switched.
      if (!(await authenticationService.cloudIntegrations.setPrimaryConnection(connectionId))) {
        throw new Error(`Failed to set primary connection '${connectionId}' for '${id}'`)
      }
      await configured.setPrimaryConnection(id, connectionId)
    })
  }

  async deleteConnection(id: IntegrationId, connectionId: string): Promise<void> {
    const { authenticationService, configured } = this.#registry
    await this.#changeConnection(id, connectionId, async () => {
      // The local record is removed only after the token service has confirmed, so a failed call
      // leaves the connection in place here.
      if (!(await authenticationService.cloudIntegrations.disconnectConnection(connectionId))) {
        throw new Error(`Failed to delete connection '${connectionId}' for '${id}'`)
      }
      await configured.deleteConnection(id, connectionId, true)
    })
  }

  /**
   * Without a connection id this syncs the integration's cloud connection as a whole; with one, it
   * refetches just that session. Failures are swallowed unless throwOnFailure is set, so by
   * default a caller can't tell from the outcome whether the refresh worked.
   */
  async forceRefreshIfRequested(
    integration: IntegrationBase,
    forceSync: boolean | undefined,
    connectionId?: string,
    { throwOnFailure = false } = {},
  ) {
    if (forceSync !== true) return
    const { authenticationService } = this.#registry
    try {
      // This sync reports a failure as its result. Throwing it sends it through the same catch as
      // a rejected call.
      const failure = connectionId ? undefined : await integration.syncCloudConnection('connected', true)
      if (failure) throw failure
      if (!connectionId) return
      integration.beginForcedRefresh(connectionId)
      const descriptor = { domain: integration.domain, connectionId, cloud: true }
      // Taken before the refetch, so that the deletion below is given the state from before the
      // wait and not one that includes later sign-outs.
      const signOutMark = authenticationService.getSignOutMark()
      if (await authenticationService.getSession(integration.id, descriptor, { sync: true, refetch: true })) return
      // Thrown before the deletion, so a caller that asked for errors keeps the stored session.
      if (throwOnFailure) throw new Error('No refreshed provider session')
      await authenticationService.deleteSession(integration.id, descriptor, signOutMark)
    } catch (err) {
      if (throwOnFailure) throw err
    }
  }

  /**
   * The integration for a read. Undefined for a connection that isn't configured, or lies on another host than the
   * named one.
   */
  async getIntegrationForRead(id: IntegrationId, connectionId?: string, domain?: string) {
    const record = this.#findConnection(id, connectionId, domain)
    // Uses the record's domain, not the argument. For a connection on host B while the primary is
    // on host A, an undefined domain would otherwise lead to the instance for A.
    return record && this.get(id, record.domain)
  }

  /**
   * The host of the matching connection wins. Without a match, the given domain is normalized and
   * returned, so a warning can still name the host that was asked for.
   */
  resolveDomainForRead(id: IntegrationId, connectionId?: string, domain?: string): string | undefined {
    return isSelfHostedIntegration(id)
      ? (this.#findConnection(id, connectionId, domain)?.domain ?? normalizeDomain(domain))
      : undefined
  }

  domainForRead(integration: IntegrationBase): string | undefined {
    return isSelfHostedIntegration(integration.id) ? integration.domain : undefined
  }

  /**
   * For reads that found no integration. If the caller named a connection or domain, that is a
   * failure with one warning. If it named neither, having nothing connected is a normal state and
   * gives no warning.
   */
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
    // An empty list of ids means the same as none: all integrations.
    const records = (ids?.length ? ids : integrationIds).flatMap((id) => this.getConfigured(id))
    const integrations = await Promise.all(records.map(({ integrationId, domain }) => this.get(integrationId, domain)))
    // Several connections of one integration resolve to the same instance, and the set reduces
    // them to one. Three GitHub records thus give one read, not three that return the same issues.
    const scopes = [...new Set(integrations)].flatMap((integration): Scope[] => {
      if (!integration) return []
      const isScoped = openRepositoriesOnly && isGitHost(integration)
      // Comparing by identity works because the registry keeps one instance per id and host. A git
      // host without open repositories contributes no scope, while a tracker is still read for the
      // whole account.
      return isScoped ? open.filter((scope) => scope.integration === integration) : [{ integration }]
    })
    return this.getMyIssuesCore(scopes, cancellation)
  }

  /**
   * The user's issues. For a single remote this is the integration's own answer, so undefined while that isn't
   * connected.
   */
  async getMyIssuesForRemotes(given: _GitRemote | _GitRemote[]) {
    const remotes = [given].flat()
    const scopes = await this.#scopesOf(remotes)
    // An array with one remote counts as a single remote too. Its answer is passed through without
    // the joining that several remotes get.
    return remotes.length === 1 ? scopes[0] && readIssues(scopes[0]) : this.getMyIssuesCore(scopes)
  }

  /**
   * Follows the same rule for a single remote as the issues above. It also gives undefined when
   * the remote's integration isn't a git host.
   */
  async getMyPullRequestsForRemotes(given: _GitRemote | _GitRemote[]) {
    const remotes = [given].flat()
    const scopes = await this.#scopesOf(remotes)
    return remotes.length === 1 ? scopes[0] && readPullRequests(scopes[0]) : this.getMyPullRequestsCore(scopes)
  }

  getMyIssuesCore(scopes: readonly Scope[], cancellation?: AbortSignal) {
    return gather(scopes, 'Failed to get some issues', (scope) => readIssues(scope, cancellation))
  }

  getMyPullRequestsCore(scopes: readonly Scope[], cancellation?: AbortSignal, options?: PullRequestOptions) {
    return gather(scopes, 'Failed to get some pull requests', (scope) => readPullRequests(scope, cancellation, options))
  }

  /**
   * Groups remotes by integration and connection. Three remotes on one connection that point to
   * repositories A, B and A become one scope with A and B, in the order first seen.
   */
  async #scopesOf(remotes: _GitRemote[]): Promise<Scope[]> {
    const scopes = new Map<string, Scope & Required<Pick<Scope, 'repositories'>>>()
    for (const remote of remotes) {
      // The empty object lets a remote that resolves to nothing pass the destructuring; the next
      // line then skips it.
      const { integration, repository, connectionId } = (await this.resolveRemote(remote)) ?? {}
      if (!integration || !repository) continue
      // Returns the stored scope if the key exists, otherwise the one inserted now. Either way the
      // push below changes the array held in the map.
      const { repositories } = scopes.getOrInsert(`${integration.key}|${connectionId}`, {
        integration,
        connectionId,
        repositories: [],
      })
      if (!repositories.some(({ key }) => key === repository.key)) repositories.push(repository)
    }
    return [...scopes.values()]
  }

  async #listConnected(ids: readonly IntegrationId[] = []): Promise<IntegrationId[]> {
    const connected: IntegrationId[] = []
    for (const id of ids) {
      // A failed lookup is logged and yields no integration, so one broken id doesn't stop the
      // check of the others. For a self-hosted kind, only the host of the primary connection is
      // looked at.
      const integration = await this.get(id).catch((err: unknown) =>
        Logger.warn(
          `Failed to get integration ${id} by its ID. Consider it as not-connected and ignore. Error message: ${toError(err).message}`,
        ),
      )
      if (integration && (await integration.isConnected())) connected.push(id)
    }
    return connected
  }

  #findConnection(id: IntegrationId, connectionId?: string, domain?: string) {
    const records = this.#registry.configured.getConfigured(id, { domain })
    // A named connection is never replaced by another one. Without a name the primary is taken, or
    // the first record if none is primary.
    return connectionId
      ? records.find((record) => record.id === connectionId)
      : (records.find(({ primary }) => primary) ?? records[0])
  }

  #changeConnection(id: IntegrationId, connectionId: string, change: () => Promise<void>) {
    return this.#turns('cloud', async () => {
      // Looked up inside the turn, since an earlier turn may have removed the connection. It must
      // also precede the change, because a deletion takes away the record whose domain is needed
      // afterwards.
      const record = this.#findConnection(id, connectionId)
      if (!record) throw new Error(`Connection '${connectionId}' is not configured for '${id}'`)
      await change()
      // Only instances that already exist need to switch; one created later starts from the
      // changed records.
      for (const integration of this.#registry.built(id, record.domain)) await integration.switchConnection()
    })
  }
}

const readIssues = ({ integration, repositories, connectionId }: Scope, signal?: AbortSignal) =>
  integration.searchMyIssuesResult(repositories, signal, connectionId)

/**
 * The options are spread last, so a connection id in them would replace that of the scope. A
 * tracker gives undefined, which adds nothing to a joined result.
 */
const readPullRequests = async (
  { integration, repositories, connectionId }: Scope,
  signal?: AbortSignal,
  options?: PullRequestOptions,
) =>
  isGitHost(integration)
    ? integration.searchMyPullRequests(repositories, signal, { connectionId, ...options })
    : undefined

/** Joins the answers of several integrations. When one fails, the answers of the others are kept. */
async function gather<Item>(
  scopes: readonly Scope[],
  failureText: string,
  read: (scope: Scope) => Promise<SettledResult<Item[] | undefined>>,
) {
  // Undefined tells the caller that there was nothing to read, as distinct from a read that found
  // no items.
  if (scopes.length === 0) return undefined
  const start = performance.now()
  // A rejected read doesn't stop the others, and the limit keeps many scopes from all being read
  // at once.
  const outcomes = await mapSettledWithConcurrency(scopes, providerConcurrency, read)
  // Reads fail in two ways: by rejecting, or by resolving to a result with an error. Rejections
  // are given the second form here, so the lines below handle just one.
  const results = outcomes.map((outcome): SettledResult<Item[] | undefined> =>
    outcome.status === 'fulfilled' ? outcome.value : { error: toError(outcome.reason) },
  )
  const errors = results.flatMap((result) => result?.error ?? [])
  // A single error is passed on as it is, so callers can still recognize its class; two or more
  // are wrapped together.
  const error = errors.length > 1 ? new AggregateError(errors, failureText) : errors[0]
  // Values and errors are collected independently. Reads that give two items, undefined and a
  // rejection yield two items plus that one error. The duration is the elapsed time of the whole
  // batch, not the sum of its reads.
  return { value: results.flatMap((result) => result?.value ?? []), error, duration: performance.now() - start }
}
