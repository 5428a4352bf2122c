/*
 * Offers the lookups, searches and merge actions that callers use, and runs the host's hooks
 * behind them. A cached lookup takes the integration's own session, then hands the cache a loader,
 * which calls the hook and counts its outcome for the connection. Commit lookups also pass a
 * backoff that holds them back after failures. Writes go the same way without a cached answer and
 * drop the cached pull requests afterwards. Most failures come back as undefined or false; lookups
 * can ask for the error instead, and merge queue actions answer with a reason.
 */
import { getLogScope, withLogScope } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation, toError } from '#common/async/cancellation.ts'
import type { CacheController } from '#common/collections/promise-cache.ts'
import type { RepositoryDescriptor } from '#common/providers/models/item-parts.ts'
import type { PullRequest, PullRequestState } from '#common/providers/models/pull-request.ts'
import type { MergeMethod } from '#common/providers/pull-request-writes.ts'
import type { PullRequestStateFilter } from '#common/providers/search-criteria.ts'
import { LookupBackedOffError, ProviderNotFoundError } from '#backend/providers/clients/core/errors.ts'
import type { ProviderSession } from '../frame/session.ts'
import { getCommitLookupBackoff } from './commit-lookups.ts'
import { GitHostReads } from './git-host-reads.ts'
import type { BranchLookupOptions, MergeQueueAnswer } from './hook-types.ts'

interface CacheOptions {
  /** How old a cached answer may be; true asks the host again. */
  expiryOverride?: boolean | number
}

/**
 * Point reads can be cancelled but can't ask for errors, because their loader has already turned a
 * failure into undefined. Lookups are the other way round.
 */
type PointReadOptions = CacheOptions & { cancellation?: AbortSignal }
type LookupOptions = CacheOptions & { throwOnError?: boolean }
type Repositories = RepositoryDescriptor | RepositoryDescriptor[] | undefined

/**
 * Undefined stays undefined and an empty list stays empty, so "none named" and "no repositories"
 * remain distinct. A single repository becomes a list of one.
 */
const toList = (repositories: Repositories) => repositories && [repositories].flat()

/** The base of every git host's integration. It adds cached lookups and merging to the settled reads. */
export abstract class GitHostIntegration extends GitHostReads {
  getDefaultBranch(repository: RepositoryDescriptor, { cancellation, expiryOverride }: PointReadOptions = {}) {
    return this.#withOwnSession('getDefaultBranch', undefined, (session) => {
      const load = this.#pointLoader('getDefaultBranch', cancellation, () =>
        this.getProviderDefaultBranch(session, repository, cancellation),
      )
      return this.ctx.cache.getRepositoryDefaultBranch(repository, this, load, { expiryOverride })
    })
  }

  getRepositoryMetadata(repository: RepositoryDescriptor, { cancellation, expiryOverride }: PointReadOptions = {}) {
    return this.#withOwnSession('getRepositoryMetadata', undefined, (session) => {
      // Only a literal true asks the host for a fresh answer; a number just limits the age of the
      // cached one.
      const read = () =>
        this.getProviderRepositoryMetadata(session, repository, cancellation, { fresh: expiryOverride === true })
      return this.ctx.cache.getRepositoryMetadata(
        repository,
        this,
        this.#pointLoader('getRepositoryMetadata', cancellation, read),
        { expiryOverride },
      )
    })
  }

  getPullRequestForBranch(
    repository: RepositoryDescriptor,
    branch: string,
    { expiryOverride, throwOnError, ...options }: LookupOptions & BranchLookupOptions = {},
  ) {
    const name = 'getPullRequestForBranch'
    return this.#withOwnSession(name, throwOnError, (session) => {
      const load = this.#lookupLoader(name, () =>
        this.getProviderPullRequestForBranch(session, repository, branch, options),
      )
      // The answer depends on the states that were asked for, and a branch's name holds no blank.
      const key = [branch, ...(options.include?.toSorted() ?? [])].join(' ')
      // Sorting makes the order of the states irrelevant: 'main' with ['b', 'a'] or ['a', 'b']
      // gives the key 'main a b', and without states it is 'main'.
      return this.ctx.cache.getPullRequestForBranch(key, repository, this, load, { expiryOverride })
    })
  }

  /**
   * Reads the pull request of a commit. A lookup that has just failed isn't repeated, unless a new answer is requested.
   */
  getPullRequestForCommit(
    repository: RepositoryDescriptor,
    sha: string,
    { expiryOverride, throwOnError }: LookupOptions = {},
  ) {
    const name = 'getPullRequestForCommit'
    return this.#withOwnSession(name, throwOnError, (session) => {
      // The backoff is checked inside the loader, so it matters only when the cache calls for a
      // load. An answer that the cache already has can still be given while lookups are held back.
      const load = this.#lookupLoader(name, () => this.#lookUpCommit(session, repository, sha, expiryOverride === true))
      return this.ctx.cache.getPullRequestForSha(sha, repository, this, load, { expiryOverride })
    })
  }

  getIssueResult(repository: RepositoryDescriptor, id: string, options?: CacheOptions & { connectionId?: string }) {
    return this.getIssueResultCore(repository, id, options, async (session) =>
      this.getProviderIssue?.(session, repository, id),
    )
  }

  getAccountForEmail(repository: RepositoryDescriptor, email: string, options?: { avatarSize?: number }) {
    return this.#readGated('getAccountForEmail', [repository, email, options], (session) =>
      this.getProviderAccountForEmail?.(session, repository, email, options),
    )
  }

  getAccountForCommit(repository: RepositoryDescriptor, sha: string, options?: { avatarSize?: number }) {
    return this.#readGated('getAccountForCommit', [repository, sha, options], (session) =>
      this.getProviderAccountForCommit?.(session, repository, sha, options),
    )
  }

  /** The texts of public keys, by e-mail address in lower case. */
  async getSshSigningKeysForEmails(repository: RepositoryDescriptor, emails: string[]): Promise<Map<string, string[]>> {
    const read = (session: ProviderSession) => this.getProviderSshSigningKeysForEmails?.(session, repository, emails)
    // No session, a failure and a missing hook all give an empty map, so an empty answer doesn't
    // prove that the addresses have no keys.
    return (await this.#readGated('getSshSigningKeysForEmails', [repository, emails], read)) ?? new Map()
  }

  searchMyPullRequests(
    repositories?: Repositories,
    signal?: AbortSignal,
    {
      connectionId,
      ...options
    }: { connectionId?: string; state?: PullRequestStateFilter; includeReviewRequested?: boolean } = {},
  ) {
    return this.readSettled('searchMyPullRequests', { connectionId, silent: true }, (session) =>
      this.searchProviderMyPullRequests(session, toList(repositories), signal, options),
    )
  }

  async searchPullRequests(
    text: string,
    repositories?: Repositories,
    signal?: AbortSignal,
    { connectionId, ...options }: { connectionId?: string; include?: PullRequestState[] } = {},
  ): Promise<PullRequest[] | undefined> {
    const search = (session: ProviderSession) =>
      this.searchProviderPullRequests?.(session, text, toList(repositories), signal, options)
    // Passes on just the value; whatever else the settled result says is dropped.
    return (await this.readSettled('searchPullRequests', { connectionId }, search))?.value
  }

  async mergePullRequest(
    pullRequest: PullRequest,
    options?: { mergeMethod?: MergeMethod },
    signal?: AbortSignal,
  ): Promise<boolean> {
    const name = 'mergePullRequest'
    const merge = (session: ProviderSession) =>
      this.#write(name, () => this.mergeProviderPullRequest(session, pullRequest, options, signal))
    // Without a session, or after any failure, the answer is false. That includes a cancellation,
    // so false doesn't prove that the pull request is unmerged.
    return (await this.#withOwnSession(name, false, merge)) ?? false
  }

  enqueuePullRequest(pullRequest: PullRequest, signal?: AbortSignal): Promise<MergeQueueAnswer> {
    // The hook is passed on as a plain function, so it must be bound, or it would lose `this`.
    return this.#runMergeQueueAction(
      'enqueuePullRequest',
      this.enqueueProviderPullRequest?.bind(this),
      pullRequest,
      signal,
    )
  }

  dequeuePullRequest(pullRequest: PullRequest, signal?: AbortSignal): Promise<MergeQueueAnswer> {
    return this.#runMergeQueueAction(
      'dequeuePullRequest',
      this.dequeueProviderPullRequest?.bind(this),
      pullRequest,
      signal,
    )
  }

  async #runMergeQueueAction(
    name: string,
    hook:
      | ((session: ProviderSession, pullRequest: PullRequest, signal?: AbortSignal) => Promise<MergeQueueAnswer>)
      | undefined,
    pullRequest: PullRequest,
    signal: AbortSignal | undefined,
  ): Promise<MergeQueueAnswer> {
    if (!hook) return { status: 'failed', reason: 'unsupported' }
    try {
      // Errors are thrown here so that the catch below can put their message into the answer. An
      // undefined answer then means that there was no session.
      const answer = await this.#withOwnSession(name, true, (session) =>
        this.#write(name, () => hook(session, pullRequest, signal)),
      )
      return answer ?? { status: 'failed', reason: 'unknown', message: 'Not connected' }
    } catch (error) {
      if (isCancellation(error)) throw error
      return { status: 'failed', reason: 'unknown', message: toError(error).message }
    }
  }

  /**
   * Looks up a commit unless an earlier failure holds it back, and records the outcome for the
   * next lookup. Both holds are keyed by session and repository, so a failure can delay one commit
   * or all commits of its repository.
   */
  async #lookUpCommit(session: ProviderSession, repository: RepositoryDescriptor, sha: string, fresh: boolean) {
    const { lookupBackoff } = this
    const keys = this.getCommitLookupBackoffKeys(session, repository, sha)
    const now = Date.now()
    // The hold of the repository goes first, and that of the commit counts only if there is none.
    // A fresh lookup ignores both, but its outcome still changes them.
    const until = fresh
      ? undefined
      : (lookupBackoff.backedOffUntil(keys.repository, now) ?? lookupBackoff.backedOffUntil(keys.commit, now))
    // Thrown outside the try block on purpose of order: inside it, `getCommitLookupBackoff` would
    // turn this error into a new hold on the repository.
    if (until !== undefined) throw new LookupBackedOffError(until, `The pull request lookup of ${sha}`)
    try {
      const pullRequest = await this.getProviderPullRequestForCommit(session, repository, sha, { fresh })
      // Any answer lifts both holds, even undefined for a commit without a pull request, because
      // the host has replied.
      lookupBackoff.clear(keys.commit)
      lookupBackoff.clear(keys.repository)
      return pullRequest
    } catch (error) {
      const hold = getCommitLookupBackoff(error)
      // The clock is read again, since the lookup itself took time. A rate limit that resets at
      // second 1000 gives an `until` of 1000000; without one, `fail` gets undefined. A refused
      // credential gives no hold, so nothing is recorded.
      if (hold) lookupBackoff.fail(keys[hold.scope], Date.now(), hold.until)
      throw error
    }
  }

  /**
   * Runs a hook with the integration's own session, if it has one. A failure is answered with undefined, unless it is
   * to be thrown.
   */
  #withOwnSession<Value>(
    name: string,
    throwOnError: boolean | undefined,
    run: (session: ProviderSession) => Promise<Value> | Value,
  ): Promise<Value | undefined> {
    const operation = async () => {
      // This must finish before `_session` is read. 'unconnected' gives undefined even when errors
      // are to be thrown; any other obstacle is thrown as an error and handled like a failed hook.
      const obstacle = await this.prepareSessionLookup()
      if (obstacle === 'unconnected') return undefined
      if (obstacle) throw obstacle
      return this._session ? run(this._session) : undefined
    }
    return withLogScope(`${this.name}.${name}`, operation).catch((error: unknown) => {
      if (throwOnError) throw error
      return undefined
    })
  }

  /**
   * Runs a hook and counts its outcome for the connection. A lookup that was held back here isn't counted, because it
   * never reached the host.
   */
  async #book<Value>(name: string, hook: () => Promise<Value> | Value): Promise<Value> {
    try {
      // The await matters: without it, a rejected hook would skip the catch block and its failure
      // would go uncounted.
      const value = await hook()
      this.resetRequestExceptionCount(name)
      return value
    } catch (error) {
      if (!(error instanceof LookupBackedOffError)) this.handleProviderException(name, error, { scope: getLogScope() })
      throw error
    }
  }

  /**
   * Runs a write, and then drops what was read of pull requests. That also happens after a failure, because the pull
   * request may have changed all the same.
   */
  #write<Value>(name: string, hook: () => Promise<Value>): Promise<Value> {
    // `finally` keeps the outcome of the write, and waits if the deletion returns a promise. A
    // reader that comes after the write thus doesn't get the state from before it.
    return this.#book(name, hook).finally(() => this.ctx.cache.deletePullRequests())
  }

  /**
   * The gate is outermost, then the session, then the count. Without a session the hook isn't
   * called and nothing is counted; a missing hook counts as a success with the value undefined.
   */
  #readGated<Value>(name: string, args: unknown[], read: (session: ProviderSession) => Promise<Value> | undefined) {
    return this.gate(name, args, () =>
      this.#withOwnSession(name, false, (session) => this.#book(name, () => read(session))),
    )
  }

  /**
   * Makes a loader for lookups. A failure reaches all callers that share the load, and each decides whether to throw
   * it.
   */
  #lookupLoader<Value>(name: string, hook: () => Promise<Value>) {
    return (entry: CacheController) => ({
      value: this.#book(name, hook).catch((error: unknown) => {
        // Drops the entry so that the next lookup asks again instead of getting the same rejection
        // from the cache.
        entry.invalidate()
        throw error
      }),
    })
  }

  /** Makes a loader for single items. The answer that a repository doesn't exist is cached; any other failure isn't. */
  #pointLoader<Value>(name: string, signal: AbortSignal | undefined, hook: () => Promise<Value | undefined>) {
    return (entry: CacheController) => ({
      value: this.#book(name, hook).then(
        (value) => {
          // A hook that was aborted may answer undefined instead of throwing. That says nothing
          // about the repository, so it must not stay cached.
          if (value === undefined && signal?.aborted) entry.invalidate()
          return value
        },
        (error: unknown) => {
          if (!ProviderNotFoundError.is(error)) entry.invalidate()
          return undefined
        },
      ),
    })
  }
}
