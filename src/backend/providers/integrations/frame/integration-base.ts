/*
 * Runs an integration's reads: it resolves the connection's session, calls a hook that the
 * subclass supplies, and settles the outcome. Each read must be booked as a success or failure in
 * one place only. Uncached searches are booked around the read, by `readSettled`. Cached lookups
 * are booked inside the load that `#loader` makes, and therefore pass an empty error handler to
 * `withReadSession`. `getCurrentAccount` also uses a loader, but works without `withReadSession`
 * and can throw.
 */
import { isCancellation, toError } from '#common/async/cancellation.ts'
import type { CacheController } from '#common/collections/promise-cache.ts'
import type { TokenResource } from '#common/providers/cloud-connection-rows.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type { Account, RepositoryDescriptor } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import type { SettledResult } from '#common/providers/reads/settled-result.ts'
import { getLogScope, withLogScope } from '#backend/foundation/logging/log-scope.ts'
import { AuthenticationError } from '#backend/providers/clients/core/errors.ts'
import type { IssueListOptions } from '../git-host/hook-types.ts'
import { IntegrationFailures, type FailureOptions } from './integration-failures.ts'
import type { ReadCacheOptions } from './read-cache.ts'
import { ReadSessionFailure, type ProviderSession } from './session.ts'

/** The user's own issues, and whether they are complete. */
export interface MyIssues {
  values: Issue[]
  truncated: boolean
  /**
   * Authentication failures in here are changed in place by `confirmScopedAuthFailures`, which
   * marks a refused token or names a cause.
   */
  metadata?: ProviderReadMetadata
  cursor?: string
  hasMore?: boolean
}

/** What a provider says about a valid token. */
export interface CheckedToken {
  accountId?: string
  accountName?: string
  scopes?: string[]
  resource?: TokenResource
}

type ItemType = 'issue' | 'pullrequest'
/**
 * There is no connection id here, so these lookups use the default session and count against the
 * primary connection.
 */
type LookupOptions = Pick<ReadCacheOptions, 'expiryOverride'> & { throwOnError?: boolean }
type NamedLookupOptions = Pick<ReadCacheOptions, 'expiryOverride' | 'connectionId'>

/** The base of the integrations of all git hosts and trackers. Their reads answer a `SettledResult` and don't throw. */
export abstract class IntegrationBase extends IntegrationFailures {
  /** The kind of integration; `git` for a git host. */
  abstract readonly type: string

  /**
   * This also serves as the token check, where an account without an id counts as not confirmed.
   */
  protected abstract getProviderCurrentAccount(session: ProviderSession): Promise<Account | undefined>
  protected abstract searchProviderMyIssuesWithTruncation(
    session: ProviderSession,
    scopes: readonly object[] | undefined,
    signal: AbortSignal | undefined,
    options: IssueListOptions | undefined,
  ): Promise<MyIssues | undefined>
  protected getProviderLinkedIssueOrPullRequest?(
    session: ProviderSession,
    link: object,
    target: { key: string },
    type: ItemType | undefined,
  ): Promise<Issue | PullRequest | undefined>
  protected getProviderPullRequest?(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    id: string,
  ): Promise<PullRequest | undefined>

  /**
   * By default this keeps only the values. Whether the list was truncated, and any failures in its
   * metadata, are lost to callers of this method.
   */
  protected async searchProviderMyIssues(
    session: ProviderSession,
    scopes?: readonly object[],
    signal?: AbortSignal,
  ): Promise<Issue[] | undefined> {
    return (await this.searchProviderMyIssuesWithTruncation(session, scopes, signal, undefined))?.values
  }

  /**
   * Only success or failure matters here: `#confirmCredential` in the base class calls this
   * through the gate, and remembers the session's fingerprint once it passes.
   */
  protected async validateCredential(session: ProviderSession): Promise<void> {
    await this.checkToken(session)
  }

  /**
   * Reads the current user with a token that a person has entered, and fails if that read does. This never counts as a
   * failure of the connection.
   */
  async checkToken(session: ProviderSession): Promise<CheckedToken> {
    const account = await this.getProviderCurrentAccount(session)
    // This is a plain error and not an `AuthenticationError`, so an account without an id leaves
    // the verdict on the token open instead of marking it as refused.
    if (!account?.id) throw new Error(`${this.name} did not confirm the credential`)
    return { accountId: account.id, accountName: account.username ?? account.name, resource: session.resource }
  }

  searchMyIssuesResult(scopes?: object | readonly object[], signal?: AbortSignal, connectionId?: string) {
    // A single scope and a list both become a list: `a` gives `[a]`, and `[a, b]` stays as it is.
    // Without scopes, the hook gets undefined and not an empty list.
    return this.readSettled('searchMyIssues', { connectionId }, (session) =>
      this.searchProviderMyIssues(session, scopes && [scopes].flat(), signal),
    )
  }

  searchMyIssuesWithTruncationResult(
    scopes?: object | readonly object[],
    signal?: AbortSignal,
    connectionId?: string,
    options?: IssueListOptions,
  ) {
    // The method name is the same as in `searchMyIssuesResult`. It is the key under which a
    // refusal's request for a new session is held, so a success of either search on the primary
    // connection releases it.
    return this.readSettled('searchMyIssues', { connectionId }, async (session) => {
      const issues = await this.searchProviderMyIssuesWithTruncation(
        session,
        scopes && [scopes].flat(),
        signal,
        options,
      )
      // This must finish before the issues are returned, because it writes its findings into their
      // metadata. A failed token check in it is turned into a verdict and doesn't fail the search.
      await this.confirmScopedAuthFailures(session, issues?.metadata)
      return issues
    })
  }

  /** The current user. A refused credential is remembered, so that not every row of a list asks again. */
  async getCurrentAccount({ connectionId, expiryOverride }: NamedLookupOptions = {}): Promise<Account | undefined> {
    const session = await this.resolveReadSessionOrThrow(connectionId, getLogScope())
    if (!session) return undefined
    // The last argument keeps the cache entry when the failure is an `AuthenticationError`. After
    // other failures the loader invalidates the entry, so that the next call can ask again.
    const load = this.#loader(
      'getCurrentAccount',
      connectionId,
      () => this.getProviderCurrentAccount(session),
      AuthenticationError.is,
    )
    const options = { connectionId, expiryOverride, expireOnError: false, etag: this.getSessionFingerprint(session) }
    // A cancelled read looks like an unknown user. Other failures reach the caller, unlike in the
    // methods that answer a `SettledResult`.
    return this.ctx.cache
      .getCurrentAccount(this, load, options)
      .catch((err: unknown) => (isCancellation(err) ? undefined : Promise.reject(toError(err))))
  }

  getLinkedIssueOrPullRequest(
    link: object,
    target: { key: string },
    { type, throwOnError, expiryOverride }: LookupOptions & { type?: ItemType } = {},
  ) {
    return this.#lookUp('getIssueOrPullRequest', throwOnError, (session) => {
      // The async wrapper gives the loader a promise even when a subclass lacks this optional
      // hook; the answer is then undefined.
      const load = this.#loader('getIssueOrPullRequest', undefined, async () =>
        this.getProviderLinkedIssueOrPullRequest?.(session, link, target, type),
      )
      return this.ctx.cache.getIssueOrPullRequest(target.key, type, link, this, load, { expiryOverride })
    })
  }

  getPullRequest(repository: RepositoryDescriptor, id: string, { throwOnError, expiryOverride }: LookupOptions = {}) {
    return this.#lookUp('getPullRequest', throwOnError, (session) => {
      const load = this.#loader('getPullRequest', undefined, async () =>
        this.getProviderPullRequest?.(session, repository, id),
      )
      return this.ctx.cache.getPullRequest(id, repository, this, load, { expiryOverride })
    })
  }

  protected getIssueResultCore(
    resource: object,
    id: string,
    options: NamedLookupOptions | undefined,
    load: (session: ProviderSession) => Promise<Issue | undefined>,
  ) {
    // An empty id is treated as none, so that the session, the cache options and the failure count
    // all refer to the default connection.
    const connectionId = options?.connectionId || undefined
    const read = (session: ProviderSession) => {
      // The connection id comes after the spread, or the caller's empty id would replace the
      // normalised one.
      const cacheOptions = { ...options, connectionId, etag: this.getSessionFingerprint(session) }
      return this.ctx.cache.getIssue(
        id,
        resource,
        this,
        this.#loader('getIssue', connectionId, () => load(session)),
        cacheOptions,
      )
    }
    // The loader has booked the failure, once for all who waited.
    return this.withReadSession('getIssue', connectionId, read, () => {})
  }

  /** Runs one read with the connection's session, and counts it as a success or failure of `method`. */
  protected readSettled<Value>(
    method: string,
    options: Omit<FailureOptions, 'scope'>,
    read: (session: ProviderSession) => Promise<Value> | Value,
  ) {
    // The count is reset only after the read has resolved, even if it found nothing. The limit of
    // 5 thus applies to counted failures since the last success: after four, one success brings
    // the primary connection's count back to 0.
    const readAndReset = async (session: ProviderSession) => {
      const value = await read(session)
      this.resetRequestExceptionCount(method, options.connectionId)
      return value
    }
    return this.withReadSession(method, options.connectionId, readAndReset, (error) =>
      this.handleProviderException(method, error, { ...options, scope: getLogScope() }),
    )
  }

  /** `readSettled` for a read that counts its success itself. */
  protected withReadSession<Value>(
    method: string,
    connectionId: string | undefined,
    read: (session: ProviderSession) => Promise<Value> | Value,
    onError = (error: unknown): unknown =>
      this.handleProviderException(method, error, { scope: getLogScope(), connectionId }),
  ): Promise<SettledResult<Value>> {
    return withLogScope(`${this.name}.${method}`, async (scope) => {
      const session = await this.resolveReadSession(connectionId, scope)
      // Undefined means that there was no session to read with. A read that ran and found nothing
      // gives an object whose value is undefined.
      if (!session) return undefined
      // The provider was never asked, so this error is returned without `onError` and isn't
      // counted here.
      if (session instanceof ReadSessionFailure) return { error: session.error }
      // The clock starts after the session is resolved, so the duration leaves out that wait.
      const start = performance.now()
      try {
        // The facade's requests know no integration, so its choice about certificates is made here.
        const value = await this.ctx.http.wrapForForcedInsecureSSL(this.getIgnoreSSLErrors(), async () => read(session))
        return { value, duration: performance.now() - start }
      } catch (error) {
        // The handler only does the booking. Its answer is ignored, and the caller gets the error
        // in the result either way.
        onError(error)
        return { error: toError(error), duration: performance.now() - start }
      }
    })
  }

  async #lookUp<Value>(
    method: string,
    throwOnError: boolean | undefined,
    read: (session: ProviderSession) => Promise<Value>,
  ) {
    const result = await this.withReadSession(method, undefined, read, () => {})
    // Unless the caller asks for the error, a failed lookup gives undefined, just like an item
    // that wasn't found or a missing session.
    if (result?.error && throwOnError) throw result.error
    return result?.value
  }

  /**
   * Makes the load function for a cache entry. Booking happens in here, so callers who wait for
   * the same load add one success or failure together, and an answer that is served without a load
   * adds none.
   */
  #loader<Value>(
    method: string,
    connectionId: string | undefined,
    hook: () => Promise<Value>,
    isKept: (error: unknown) => boolean = () => false,
  ) {
    const load = async (entry: CacheController) => {
      try {
        const value = await hook()
        this.resetRequestExceptionCount(method, connectionId)
        return value
      } catch (error) {
        // Without this, later callers could get the same failure from the entry instead of a new
        // read.
        if (!isKept(error)) entry.invalidate()
        this.handleProviderException(method, error, { scope: getLogScope(), connectionId })
        // Booking doesn't settle the failure: it is thrown again so that those who wait for the
        // entry see it too.
        throw error
      }
    }
    // The load is started but not awaited, so the cache receives the pending promise itself.
    return (entry: CacheController) => ({ value: load(entry) })
  }
}
