/*
 * Keeps the one session that an integration reads with by default, and finds, renews, replaces or
 * drops it. Reads enter through `resolveReadSession`, which takes either a named connection's
 * session from the authentication service or the own session in `_session`, renewed first if it
 * has expired. Every method ending in `Locked` expects to run inside `runSessionTransition`, and
 * these call each other directly instead of queueing again. `onSessionPublishing` works outside
 * that queue: it may reset `_session` at once and records what was published, so that a lookup
 * under way can notice that its result is outdated.
 */
import { EventEmitter } from 'node:events'
import { isCancellation, toError } from '#common/async/cancellation.ts'
import {
  isSelfHostedIntegration,
  providerIdOf,
  publicDomainOf,
  type IntegrationId,
} from '#common/providers/integration-ids.ts'
import { providerNames } from '#common/providers/provider-ids.ts'
import { FailureBackoff } from '#common/providers/reads/failure-backoff.ts'
import { Logger, type LogScope } from '#backend/foundation/logging/log-scope.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import type { AuthenticationService, SessionOptions } from './authentication-service.ts'
import type { IntegrationContext } from './context.ts'
import { createGate } from './gate.ts'
import { RejectedTokenTracker } from './rejected-tokens.ts'
import { baseUrlOf, domainsMatch, isExpired, ReadSessionFailure, sessionIdentity } from './session.ts'
import type { ProviderSession, SessionPublication } from './session.ts'
import { createTurns } from './turns.ts'

export type ConnectionState = 'connected' | 'disconnected'

/** What the integration service provides to each integration. */
export interface IntegrationServices {
  ctx: IntegrationContext
  authenticationService: AuthenticationService
  getProvidersApi(): Promise<ProvidersApi>
  ignoreSSLErrors(integration: { id: IntegrationId; domain?: string }): boolean
  didChangeConnection(event: { id: IntegrationId; key: string; reason: ConnectionState }): void
}

/**
 * `currentSessionOnly` drops the held session but keeps the stored ones, so the next read looks it
 * up again. `silent` skips the question to the person and doesn't store the switched-off mark.
 */
interface DisconnectOptions {
  currentSessionOnly?: boolean
  silent?: boolean
}

/** Knows which session each read of an integration uses. The session changes one step at a time. */
export abstract class IntegrationSessions {
  readonly id: IntegrationId
  readonly name: string
  readonly icon: string
  /** The host, with its port; for a self-hosted kind. */
  readonly domain: string
  readonly key: string
  protected readonly ctx: IntegrationContext
  protected readonly authenticationService: AuthenticationService
  protected readonly gate = createGate()
  protected readonly lookupBackoff = new FailureBackoff()
  protected readonly rejectedTokens = new RejectedTokenTracker()
  /** The session. Undefined: it wasn't looked for yet. Null: there is none. */
  protected _session: ProviderSession | null | undefined
  readonly #services: IntegrationServices
  readonly #events = new EventEmitter<{ change: [] }>()
  readonly #turns = createTurns()
  readonly #renewals = new Map<string, Promise<ProviderSession | undefined>>()
  readonly #reportedSkips = new Set<string>()
  /**
   * The state last reported through `didChangeConnection`. It starts as false, so a first lookup
   * that finds nothing reports nothing.
   */
  #isAnnounced = false
  /**
   * Counts finished synchronizations, failed ones included, so that a waiting renewal can tell
   * that another one ran before it.
   */
  #resyncs = 0
  #lastResyncFailure: Error | undefined
  /** Sessions that were published while the session is being looked for, by connection; null for a removed one. */
  #published: Map<string, ProviderSession | null> | undefined

  constructor(services: IntegrationServices, id: IntegrationId, domain = '') {
    this.#services = services
    this.ctx = services.ctx
    this.authenticationService = services.authenticationService
    this.id = this.icon = id
    this.name = providerNames[providerIdOf(id)]
    this.domain = isSelfHostedIntegration(id) ? domain : publicDomainOf(id)
    // Self-hosted installations on the same domain share this key, for example
    // `cloud-gitlab-self-hosted:git.test`; a public service needs no domain in it.
    this.key = isSelfHostedIntegration(id) ? `${id}:${domain}` : id
  }

  protected providerOnConnect?(): Promise<void> | void
  protected providerOnDisconnect?(): Promise<void> | void
  protected invalidatePublishedSession(_publication: SessionPublication, _replacesPrimary: boolean): void {}
  protected abstract get isCountingFailures(): boolean
  protected abstract resetRecoveryAccounting(): void

  /** Whether there is a session; undefined while it wasn't looked for. */
  get maybeConnected(): boolean | undefined {
    return this._session === undefined ? undefined : this._session !== null
  }

  get connectionExpired(): boolean {
    return isExpired(this._session)
  }

  get ownSessionFingerprint(): string | undefined {
    return sessionIdentity(this._session)
  }

  get #connectedKey(): string {
    return `connected:${this.key}`
  }

  get #isSwitchedOff(): boolean {
    return this.ctx.storage.getWorkspace(this.#connectedKey) === false
  }

  getProvidersApi(): Promise<ProvidersApi> {
    return this.#services.getProvidersApi()
  }

  getIgnoreSSLErrors(): boolean {
    return this.#services.ignoreSSLErrors(this)
  }

  getSessionFingerprint(session: ProviderSession): string {
    return sessionIdentity(session)!
  }

  /** The installation's address with its context path. Two installations may share a host, and so this integration. */
  getSelfManagedInstallationUrl(session: ProviderSession): string {
    return baseUrlOf(session) ?? `https://${this.domain}`
  }

  /** Calls the listener when the session has changed. */
  onDidChange(listener: () => void): () => void {
    this.#events.on('change', listener)
    return () => void this.#events.off('change', listener)
  }

  dispose(): void {
    // Null rather than undefined, so a later `ensureSession` answers undefined instead of starting
    // a lookup.
    this._session = null
    this.#events.removeAllListeners()
  }

  /** Uses the token service's connection, even if the person has disconnected it. Answers whether there is one. */
  async connect(): Promise<boolean> {
    await this.syncCloudConnection('connected', true)
    return this.isConnected()
  }

  /** Makes the token service renew the token, although it wasn't refused. */
  async reauthenticate(): Promise<void> {
    // The held token has to be known before the transition, because the `expired` trigger treats
    // exactly that token as refused. It can't be loaded inside, since `ensureSession` queues a
    // transition of its own.
    await this.ensureSession()
    const failure = await this.runSessionTransition(() => this.#syncCloudConnectionLocked('connected', true, 'expired'))
    if (failure) throw failure
  }

  async isConnected(): Promise<boolean> {
    const session = await this.ensureSession().catch((err: unknown) => Logger.error(err))
    return session !== undefined
  }

  async ensureSession(): Promise<ProviderSession | undefined> {
    if (this._session !== undefined) return this._session ?? undefined
    return this.gate('ensureSession', [], () => this.runSessionTransition(() => this.#resolveSessionLocked({})))
  }

  disconnect(options: DisconnectOptions = {}): Promise<void> {
    return this.gate('disconnect', [options], async () => {
      // Only a held session is worth the question, which is asked before the transition starts, so
      // it doesn't hold up other transitions while the person decides. A falsy answer leaves
      // everything as it is.
      const asks = this._session && !options.currentSessionOnly && !options.silent
      const answer = asks
        ? await this.ctx.hooks.onConfirmDisconnect({ integrationName: this.name, offerSignOut: true })
        : { signOut: !options.currentSessionOnly }
      if (answer) await this.runSessionTransition(() => this.#disconnectLocked(options, answer.signOut))
    })
  }

  /** Updates the connection from the token service, and answers the failure, if any. */
  syncCloudConnection(state: ConnectionState, force: boolean): Promise<Error | undefined> {
    return this.runSessionTransition(() => this.#syncCloudConnectionLocked(state, force, 'explicit'))
  }

  /** To be called when another connection has become the primary one. */
  async switchConnection(): Promise<void> {
    this.resetRecoveryAccounting()
    await this.runSessionTransition(async () => {
      if (this._session === undefined && !this.#isAnnounced) return
      this._session = undefined
      this.#events.emit('change')
      await this.#resolveSessionLocked({})
    })
  }

  beginForcedRefresh(connectionId: string): void {
    this.rejectedTokens.forget(connectionId)
    this.lookupBackoff.clearAll()
  }

  onSessionPublishing(publication: SessionPublication): void {
    const { session, previousSessionId, replacePrimary } = publication
    const held = this._session
    const cloud = session?.cloud ?? publication.cloud
    const agrees = !!held && (cloud ?? held.cloud) === held.cloud
    // Three cases concern the own session: the primary one is replaced, a session appears where
    // none was, or the held id is stored again or removed. For example, with a held cloud session
    // `a`, removing the cloud connection `a` matches the third case, while removing a local `a`
    // doesn't, because the sides differ.
    const affects =
      (!!replacePrimary && (!!session || cloud === undefined || agrees)) ||
      (held === null && !!session) ||
      (agrees && [session?.id, previousSessionId].includes(held.id))
    // Publishing a session with the same identity again keeps the held object and avoids a
    // needless lookup.
    if (affects && sessionIdentity(held) !== sessionIdentity(session)) this._session = undefined
    // The removal goes in first: when the new session keeps the previous id, its entry must
    // overwrite the null.
    if (previousSessionId) this.#published?.set(previousSessionId, null)
    if (session) this.#published?.set(session.id, session)
    this.invalidatePublishedSession(publication, affects)
  }

  onSessionsRemoving(connectionId: string | undefined, cloud: boolean | undefined): void {
    this.onSessionPublishing({ connectionId, previousSessionId: connectionId, cloud })
  }

  /** Renews an expired session. Several readers at the same time cause one renewal. */
  async refreshSessionIfExpired(): Promise<Error | undefined> {
    if (this._session && !this._session.expiresAt) this.#reportSkip('missing-expiry', this._session.cloud)
    if (!this.connectionExpired) return undefined
    // Taken before queueing. If it is 3 here and 4 when the turn comes, another synchronization
    // has finished meanwhile; its outcome is used instead of renewing a second time.
    const resyncs = this.#resyncs
    return this.gate('refreshSessionIfExpired', [], () =>
      this.runSessionTransition(async () => {
        if (resyncs === this.#resyncs && this.connectionExpired)
          await this.#syncCloudConnectionLocked('connected', true, 'expired')
        if (!this.connectionExpired) return undefined
        return this.#lastResyncFailure ?? new Error(`The ${this.name} session could not be refreshed`)
      }),
    )
  }

  /** The session for a read. Undefined when the integration, or the connection, isn't connected. */
  async resolveReadSession(
    connectionId?: string,
    scope?: LogScope,
  ): Promise<ProviderSession | ReadSessionFailure | undefined> {
    if (this.#isSwitchedOff) return undefined
    try {
      const session = connectionId ? await this.#namedSession(connectionId) : await this.#ownSession()
      return session && domainsMatch(this.id, session.domain, this.domain) ? session : undefined
    } catch (err) {
      // Cancellation looks like no session; any other error becomes a value, so callers can tell a
      // failed lookup from a missing connection.
      if (isCancellation(err)) return undefined
      ;(scope ?? Logger).error(err)
      return new ReadSessionFailure(toError(err))
    }
  }

  async resolveReadSessionOrThrow(connectionId?: string, scope?: LogScope): Promise<ProviderSession | undefined> {
    const session = await this.resolveReadSession(connectionId, scope)
    if (session instanceof ReadSessionFailure) throw session.error
    return session
  }

  /** Prepares `_session`. Undefined when it can be used. */
  protected async prepareSessionLookup(): Promise<'unconnected' | Error | undefined> {
    const session = await this.resolveReadSession()
    if (session instanceof ReadSessionFailure) return session.error
    return session ? undefined : 'unconnected'
  }

  protected runSessionTransition<Value>(transition: () => Promise<Value> | Value): Promise<Value> {
    return this.#turns('session', transition)
  }

  protected expireSessionIfToken(accessToken: string): void {
    // The comparison keeps a late refusal of an old token from expiring its successor. The date in
    // 1970 makes `isExpired` true, so the next read of the own session renews it; the identity
    // doesn't include the date and stays the same.
    if (this._session?.accessToken === accessToken) this._session = { ...this._session, expiresAt: new Date(0) }
  }

  async #namedSession(connectionId: string) {
    // Going ahead with the refused token would fail, and mark the new one as refused.
    const renewal = this.#renewals.get(connectionId)
    if (renewal) return renewal
    // The first caller after a refusal gets the claim, later ones get false for the same refusal.
    // Nothing is awaited between this and the entry in `#renewals`, so no second caller can slip
    // in between and fetch without waiting.
    const claim = this.rejectedTokens.claimRefresh(connectionId)
    const options = typeof claim === 'function' ? { isRejectedToken: claim } : { refreshRejectedToken: claim }
    const session = this.authenticationService.getSession(
      this.id,
      { domain: this.domain, connectionId, cloud: true },
      options,
    )
    if (!claim) return session
    this.#renewals.set(connectionId, session)
    return session.finally(() => this.#renewals.delete(connectionId))
  }

  async #ownSession() {
    if (!(await this.ensureSession())) return undefined
    const failure = await this.refreshSessionIfExpired()
    if (failure) throw failure
    // The renewal may have replaced the session or found none, so the one from above can't be
    // returned.
    return this.ensureSession()
  }

  /**
   * Fills `_session` with a session or null. If the lookup throws, the field isn't assigned, so an
   * unknown session stays unknown and a later call tries again.
   */
  async #resolveSessionLocked(options: SessionOptions): Promise<ProviderSession | undefined> {
    if (this._session && !options.refetch) return this._session
    const before = sessionIdentity(this._session)
    const published = (this.#published = new Map<string, ProviderSession | null>())
    const session = this.#isSwitchedOff
      ? undefined
      : await this.authenticationService.getSession(this.id, { domain: this.domain }, options)
    this.#published = undefined
    if (
      session &&
      published.has(session.id) &&
      sessionIdentity(published.get(session.id)) !== sessionIdentity(session)
    ) {
      // The result was overtaken: say the lookup brought `a` with token `t1`, while `a` was
      // published with `t2` or removed. The second lookup runs without the options, so it doesn't
      // ask for another refetch.
      this._session = undefined
      return this.#resolveSessionLocked({})
    }
    this._session = session ?? null
    if (sessionIdentity(session) !== before) this.#events.emit('change')
    this.#announce(session !== undefined)
    // The hook may ask its host, and may want this lock; neither holds the session up.
    if (session && sessionIdentity(session) !== before) void this.#runHook(() => this.providerOnConnect?.())
    return session
  }

  async #syncCloudConnectionLocked(state: ConnectionState, force: boolean, trigger: 'explicit' | 'expired') {
    // The token service's state says nothing about a local session, so its `disconnected` must not
    // remove one.
    if (this._session?.cloud === false && state !== 'connected') {
      this.#reportSkip('skip-non-cloud', false)
      return undefined
    }
    // Without force, a sync only fills a gap: it doesn't replace a held session, add requests
    // while failures are counted, or undo the person's disconnecting.
    if (state === 'connected' && !force && (this._session || this.isCountingFailures || this.#isSwitchedOff))
      return undefined
    let failure: Error | undefined
    try {
      if (state === 'disconnected') await this.#disconnectLocked({ silent: true }, true)
      else if (force) await this.#refetchLocked(trigger)
      else await this.#resolveSessionLocked({ sync: true })
    } catch (err) {
      if (!isCancellation(err)) Logger.error(err)
      failure = toError(err)
    }
    this.#resyncs++
    return (this.#lastResyncFailure = failure)
  }

  async #refetchLocked(trigger: 'explicit' | 'expired') {
    if (trigger === 'explicit') {
      this.rejectedTokens.clear()
      this.lookupBackoff.clearAll()
    }
    // This has to come before the lookup, which would otherwise find the integration switched off
    // and settle on null.
    await this.ctx.storage.deleteWorkspace(this.#connectedKey)
    // Read before the lookup replaces `_session`; it is compared twice, to recognize the refused
    // token and to see whether a new one came.
    const held = this._session?.accessToken
    // Taken before the wait, so `deleteSession` gets the mark from the start of the lookup and not
    // a later one.
    const signOutMark = this.authenticationService.getSignOutMark()
    const isRejectedToken = (token: string) => trigger === 'expired' && token === held
    const session = await this.#resolveSessionLocked({ sync: true, refetch: true, isRejectedToken })
    // A lookup without a result also removes the stored session. A result with the old token
    // leaves the recovery accounting as it is, since the same token may go on failing.
    if (!session) await this.authenticationService.deleteSession(this.id, { domain: this.domain }, signOutMark)
    else if (session.accessToken !== held) this.resetRecoveryAccounting()
  }

  async #disconnectLocked({ currentSessionOnly, silent }: DisconnectOptions, signOut: boolean) {
    if (currentSessionOnly && this._session === null) return
    const wasHeld = !!this._session
    if (signOut) await this.authenticationService.deleteAllSessions(this.id, this.domain)
    this.resetRecoveryAccounting()
    // A session that was only dropped is resolved again, or a host that keeps refusing would look like an empty list.
    this._session = currentSessionOnly ? undefined : null
    // The mark is stored only for the person's own disconnecting. After a silent one, an unforced
    // sync may connect again; with the mark set it would return early.
    if (wasHeld && !currentSessionOnly && !silent) await this.ctx.storage.storeWorkspace(this.#connectedKey, false)
    if (wasHeld) this.#events.emit('change')
    this.#announce(false)
  }

  #announce(isConnected: boolean) {
    if (this.#isAnnounced === isConnected) return
    this.#isAnnounced = isConnected
    this.#services.didChangeConnection({
      id: this.id,
      key: this.key,
      reason: isConnected ? 'connected' : 'disconnected',
    })
    if (!isConnected) void this.#runHook(() => this.providerOnDisconnect?.())
  }

  /**
   * `Promise.try` turns a synchronous throw into a rejection too, so a failing hook is only logged
   * and callers may leave the promise unawaited.
   */
  #runHook(hook: () => Promise<void> | void): Promise<void> {
    return Promise.try(hook).catch((err: unknown) =>
      Logger.warn(`${this.name} could not follow its connection: ${String(err)}`),
    )
  }

  #reportSkip(reason: 'skip-non-cloud' | 'missing-expiry', cloud: boolean) {
    if (this.id === 'github' || this.#reportedSkips.has(reason)) return
    this.#reportedSkips.add(reason)
    this.ctx.hooks.session.onRefreshSkipped({ id: this.id, reason, cloud })
  }
}
