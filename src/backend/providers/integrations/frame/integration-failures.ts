import { isCancellation } from '#common/async/cancellation.ts'
import { isAzureIntegration } from '#common/providers/integration-ids.ts'
import type * as Read from '#common/providers/reads/read-metadata.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { Logger, type LogScope } from '#backend/foundation/logging/log-scope.ts'
import {
  AuthenticationError,
  AuthenticationErrorReason,
  ProviderClientError,
} from '#backend/providers/clients/core/errors.ts'
import { readFailureEntry } from '#backend/providers/clients/core/read-failure.ts'
import { takeDeferredFailureNotice } from '#backend/providers/clients/frame/failure-notices.ts'
import { IntegrationSessions } from './integration-sessions.ts'
import type { ProviderSession } from './session.ts'

export interface FailureOptions {
  scope?: LogScope
  connectionId?: string
  /** Whether the connection is removed without a notice when the limit of failures is reached. */
  silent?: boolean
}

type BatchTarget = { resourceId?: string; owner?: string; repo?: string; project?: string }
type Items = readonly SettledItem<unknown>[]

/** Whether a failure means that the token itself was refused, and not only its access to something. */
export const isCredentialRefusal = (error: unknown): error is AuthenticationError =>
  AuthenticationError.is(error) && error.reason !== AuthenticationErrorReason.noAccess

const rejectedOf = (items: Items) => items.filter((item) => item.status === 'rejected')

function raiseOn(items: Items): void {
  const [first] = rejectedOf(items)
  if (first) throw first.reason
}

/** Counts failures for each connection, and tells a refused token from one that only lacks access to something. */
export abstract class IntegrationFailures extends IntegrationSessions {
  static readonly requestExceptionLimit = 5

  #requestExceptionCount = 0
  readonly #connectionRequestExceptionCounts = new Map<string, number>()
  /**
   * Methods for which a refusal has already led to a request for a new session. While there is one, further refusals
   * count.
   */
  readonly #sessionSyncRequests = new Set<string>()
  readonly #validatedCredentials = new Set<string>()

  /** Checks the session's token. Fails unless the provider accepts it. */
  protected abstract validateCredential(session: ProviderSession): Promise<void>
  protected describeRefusal?(
    session: ProviderSession,
    refusal: Read.AuthFailureDetails,
    scope: Read.CollectionScope | undefined,
  ): Read.RefusalCause | undefined

  protected get isCountingFailures(): boolean {
    return this.#requestExceptionCount > 0
  }

  protected resetRecoveryAccounting(): void {
    this.#requestExceptionCount = 0
    this.#connectionRequestExceptionCounts.clear()
    this.#sessionSyncRequests.clear()
    this.#validatedCredentials.clear()
    this.rejectedTokens.clear()
  }

  resetRequestExceptionCount(method: string, connectionId?: string): void {
    const secondary = this.#secondaryConnectionId(connectionId)
    if (connectionId) this.rejectedTokens.forget(connectionId)
    if (secondary) this.#connectionRequestExceptionCounts.delete(secondary)
    else {
      this.#requestExceptionCount = 0
      this.#sessionSyncRequests.delete(method)
    }
    this.#reportCredential(connectionId, false)
  }

  /** Handles a failure, and answers whether it was counted. */
  handleProviderException(method: string, error: unknown, options: FailureOptions = {}): boolean {
    if (isCancellation(error)) return false
    const { scope = Logger, connectionId, silent } = options
    scope.error(error)
    if (!AuthenticationError.is(error) && !ProviderClientError.is(error)) return false
    if (AuthenticationError.is(error)) {
      this.#validatedCredentials.clear()
      if (isCredentialRefusal(error)) this.#reportCredential(connectionId, true)
      if (connectionId) return this.handleConnectionAuthenticationRejection(connectionId, silent)
      if (this._session?.cloud && this.#sessionSyncRequests.size === 0) {
        const { accessToken } = this._session
        this.#sessionSyncRequests.add(method)
        this.expireSessionIfToken(accessToken)
        void this.runSessionTransition(() => this.expireSessionIfToken(accessToken))
        return false
      }
    }
    this.trackRequestException(options)
    return true
  }

  /** Handles a refused token. The first refusal only makes the token be refreshed; later ones count. */
  handleConnectionAuthenticationRejection(connectionId: string, silent?: boolean, accessToken?: string): boolean {
    if (this.rejectedTokens.recordRejection(connectionId, accessToken)) return false
    this.trackRequestException({ connectionId, silent })
    return true
  }

  /** Handles a failed check for changes. It isn't counted, because a full read follows, which does that. */
  protected handleEtagCheckException(method: string, error: unknown, options: FailureOptions = {}): boolean {
    if (isCredentialRefusal(error)) return this.handleProviderException(method, error, options)
    if (!isCancellation(error)) options.scope?.debug(`${method} failed: ${String(error)}`)
    return false
  }

  trackRequestException({ connectionId, silent }: FailureOptions = {}): void {
    const limit = IntegrationFailures.requestExceptionLimit
    const secondary = this.#secondaryConnectionId(connectionId)
    if (secondary) {
      const count = (this.#connectionRequestExceptionCounts.get(secondary) ?? 0) + 1
      this.#connectionRequestExceptionCounts.set(secondary, count)
      if (count !== limit) return
      Logger.warn(
        `${this.name} connection '${secondary}' has failed ${count} requests since its last success; it is not the primary, so nothing is disconnected`,
      )
    } else if (++this.#requestExceptionCount >= limit && this._session !== null) {
      if (!silent && this.#requestExceptionCount === limit)
        this.ctx.hooks.ui.onDisconnectedAfterTooManyFailures(this.name)
      this.disconnect({ currentSessionOnly: true }).catch((err: unknown) => Logger.error(err))
    }
  }

  /** Turns refusals of single items into failures of their scopes. Throws when the whole read has failed. */
  async settleBatchRefusals<Value>(
    session: ProviderSession,
    targets: readonly BatchTarget[],
    results: readonly SettledItem<Value>[],
    { keepOtherFailures = false } = {},
  ): Promise<SettledItem<Value>[]> {
    const keys = targets.map(({ resourceId, owner, project = '', repo }) =>
      resourceId ? undefined : `${owner}/${project}/${repo}`.toLowerCase(),
    )
    const fulfilled = results.flatMap(({ status }, index) => (status === 'fulfilled' ? [keys[index]] : []))
    // The token was refused for a repository that it could read a moment before: it ran out during the batch.
    const hasRunOut = results.some(
      (item, index) =>
        item.status === 'rejected' &&
        isCredentialRefusal(item.reason) &&
        keys[index] &&
        fulfilled.includes(keys[index]),
    )
    const items = results.map((item, index): SettledItem<Value> => {
      if (
        item.status === 'fulfilled' ||
        !AuthenticationError.is(item.reason) ||
        (hasRunOut && isCredentialRefusal(item.reason))
      )
        return item
      return { ...item, failure: readFailureEntry(this.#scopeOf(targets[index] ?? {}), item.reason) }
    })
    const rejected = rejectedOf(items)
    const failures = rejected.flatMap(({ failure }) => failure ?? [])
    if (failures.length === 0) {
      // One forbidden or broken item never takes the answered ones with it.
      if (!keepOtherFailures && fulfilled.length === 0) raiseOn(items)
      return items
    }

    const isRefused = this.#markCredentialRefusals(failures)
    if (fulfilled.length === 0) {
      if (isRefused) raiseOn(rejected.filter(({ failure }) => failure ?? !keepOtherFailures))
      if (!keepOtherFailures) raiseOn(rejected.filter(({ failure }) => !failure))
      if ((await this.#confirmCredential(session)) !== 'confirmed') {
        if (failures.length === items.length) raiseOn(items)
        return items
      }
    }
    this.#nameRefusalCauses(session, failures)
    return items
  }

  protected settleBatchCredential(
    method: string,
    items: Items,
    { reset, ...options }: FailureOptions & { reset: boolean },
  ): void {
    const refused = rejectedOf(items).find(({ failure, reason }) => !failure && isCredentialRefusal(reason))
    if (refused) this.handleProviderException(method, refused.reason, options)
    else if (reset) this.resetRequestExceptionCount(method, options.connectionId)
  }

  /**
   * Reports the deferred notices of a batch. However many items have one, only one is shown, and the batch counts as
   * one failure at most.
   */
  protected reportDeferredRequestFailures(items: Items, counts: boolean, connectionId?: string): void {
    const [notice] = rejectedOf(items).flatMap(({ reason }) => takeDeferredFailureNotice(reason) ?? [])
    notice?.show()
    if (notice && counts) this.trackRequestException({ connectionId })
  }

  /**
   * Finds out whether the refusals in a list's metadata concern only their scopes or the token itself, and marks them.
   */
  protected async confirmScopedAuthFailures(
    session: ProviderSession,
    metadata: Read.ProviderReadMetadata | undefined,
  ): Promise<void> {
    const failures = metadata?.failures?.filter(({ kind }) => kind === 'authentication') ?? []
    if (failures.length === 0 || this.#markCredentialRefusals(failures)) return
    const verdict = await this.#confirmCredential(session)
    if (verdict === 'confirmed') this.#nameRefusalCauses(session, failures)
    else if (verdict === 'refused') for (const failure of failures) failure.credentialRefused = true
  }

  /**
   * Marks refusals that may concern the token. Azure DevOps and Jira also answer 401 when one organization or site is
   * closed to a valid token.
   */
  #markCredentialRefusals(failures: Read.ProviderReadFailure[]): boolean {
    if (isAzureIntegration(this.id) || this.id === 'jira') return false
    for (const failure of failures) if (failure.refusal?.status === 401) failure.credentialRefused = true
    return failures.some(({ credentialRefused }) => credentialRefused)
  }

  #nameRefusalCauses(session: ProviderSession, failures: Read.ProviderReadFailure[]): void {
    for (const failure of failures) {
      const { refusal, scope, credentialRefused } = failure
      if (refusal && !credentialRefused)
        failure.cause ??= this.describeRefusal?.(session, refusal, scope) ?? { reason: 'access-denied' }
    }
  }

  async #confirmCredential(session: ProviderSession): Promise<'confirmed' | 'refused' | undefined> {
    const fingerprint = this.getSessionFingerprint(session)
    try {
      if (!this.#validatedCredentials.has(fingerprint))
        await this.gate('validateCredential', [fingerprint], () => this.validateCredential(session))
      this.#validatedCredentials.add(fingerprint)
      return 'confirmed'
    } catch (err) {
      return isCredentialRefusal(err) ? 'refused' : undefined
    }
  }

  #scopeOf({ resourceId, owner, project, repo }: BatchTarget): Read.CollectionScope {
    const providerId = this.id
    if (resourceId) return { providerId, resourceId }
    return isAzureIntegration(providerId)
      ? { providerId, resourceId: owner, projectId: project }
      : { providerId, repositoryId: `${owner}/${repo}` }
  }

  #secondaryConnectionId(connectionId: string | undefined): string | undefined {
    return connectionId === this._session?.id ? undefined : connectionId
  }

  #reportCredential(named: string | undefined, refused: boolean): void {
    const connectionId = named ?? this._session?.id
    if (connectionId) this.ctx.hooks.session.onCredentialChecked({ id: this.id, connectionId, refused })
  }
}
