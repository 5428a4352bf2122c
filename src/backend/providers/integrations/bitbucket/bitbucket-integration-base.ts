/*
 * Holds what the Bitbucket integrations share: access to the host, the current account with its
 * stored copy, and pull request reads built on a few abstract methods. There are two ways to the
 * host: clientOf gives the Bitbucket client with a prepared call, and facadeOf gives the general
 * providers API with a token and options. Subclasses supply the base URL, the account key and the
 * actual reads, and the methods here add batching, paging and mapping. The account map is filled
 * by restoreAccount or by the first getProviderCurrentAccount, and later lookups answer from it.
 */
import { toItemAccount } from '#common/providers/models/issue-mappers.ts'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import {
  type Account,
  type ItemAccount,
  type RepositoryDescriptor,
  toProviderReference,
} from '#common/providers/models/item-parts.ts'
import type { PullRequest, PullRequestState } from '#common/providers/models/pull-request.ts'
import type { ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import type { MergeMethod } from '#common/providers/pull-request-writes.ts'
import { isRepositoryList, type RepositoriesInput, type RepositoryInput } from '#common/providers/search-criteria.ts'
import type { BitbucketApi } from '#backend/providers/clients/bitbucket/app/bitbucket-api.ts'
import type { BitbucketCall, ModelOptions } from '#backend/providers/clients/bitbucket/app/call.ts'
import type { RepositoryName } from '#backend/providers/clients/bitbucket/host/routes.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { digestOf } from '#backend/providers/clients/core/digest.ts'
import { ProviderReadUnsupportedError } from '#backend/providers/clients/core/errors.ts'
import { toTokenWithInfo } from '#backend/providers/clients/core/token.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import type { PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import type { ProviderSession } from '../frame/session.ts'
import { GitHostIntegration } from '../git-host/git-host-integration.ts'
import type * as Hook from '../git-host/hook-types.ts'
import { fromProviderPullRequest, toProviderPullRequestStates } from '../git-host/pull-request-mapper.ts'

/**
 * A client together with the call that its methods take first. One pair can serve many reads, as
 * the batch below does.
 */
export interface ClientAccess {
  client: BitbucketApi
  call: BitbucketCall
}

/**
 * The client says `repo` where descriptors say `name`.
 */
export const nameOf = ({ owner, name }: RepositoryDescriptor): RepositoryName => ({ owner, repo: name })

/** The common part of the integrations for Bitbucket Cloud and Data Center. */
export abstract class BitbucketIntegrationBase extends GitHostIntegration {
  /** Accounts by their account key. */
  readonly #accounts = new Map<string, ItemAccount>()

  /**
   * Both clientOf and facadeOf take the base URL from here, so the two ways reach the same host.
   */
  protected abstract apiBaseUrlFor(session: ProviderSession): string
  /** A key that stays the same for one account on one host. It contains the token, so only its digest may be stored. */
  protected abstract getAccountKey(session: ProviderSession): string
  /**
   * Serves single reads and, unless a subclass overrides the batch, each read of a batch.
   */
  protected abstract readPullRequest(
    access: ClientAccess,
    repository: RepositoryName,
    number: number | string,
    options: ModelOptions,
  ): Promise<PullRequest | undefined>
  /** One page of a repository's pull requests that contain the text. */
  protected abstract searchRepositoryPage(
    session: ProviderSession,
    repo: RepositoryInput,
    options: { text: string; states: ProviderPullRequestRecord['state'][]; cursor?: string; signal?: AbortSignal },
  ): Promise<PagedResult<ProviderPullRequestRecord>>

  abstract parsePullRequestUrl(address: string): Hook.PullRequestUrlMatch | undefined

  /**
   * Builds a new call each time. The signal and deferFailure belong to that call, so they must be
   * passed here and not to the client's methods.
   */
  protected async clientOf(
    session: ProviderSession,
    options?: Pick<BitbucketCall, 'signal' | 'deferFailure'>,
  ): Promise<ClientAccess> {
    // The client is awaited and may be absent, in which case no read is possible and this throws.
    const client = await this.authenticationService.apis.bitbucket
    if (!client) throw new ProviderReadUnsupportedError(this.name, 'no client to read with')
    const call = {
      integration: this,
      session: toTokenWithInfo(this.id, session),
      baseUrl: this.apiBaseUrlFor(session),
      ...options,
    }
    return { client, call }
  }

  /**
   * The signal is part of the returned options, so it has an effect only where the caller passes
   * those on.
   */
  protected async facadeOf(session: ProviderSession, signal?: AbortSignal) {
    const options = { baseUrl: this.apiBaseUrlFor(session), signal }
    return { api: await this.getProvidersApi(), token: toTokenWithInfo(this.id, session), options }
  }

  /**
   * Narrows the input to repositories with names, and throws for the form that holds ids.
   */
  protected requireNames(repos: RepositoriesInput): RepositoryInput[] {
    if (isRepositoryList(repos)) return repos
    throw new ProviderReadUnsupportedError(this.name, 'repositories cannot be read by their ids')
  }

  protected toModels(page: PagedResult<ProviderPullRequestRecord>, options: ModelOptions): PagedResult<PullRequest> {
    // Goes through this.toModel, so a subclass that overrides toModel changes every list that is
    // mapped here. Paging and metadata of the page are kept.
    return { ...page, values: page.values.map((record) => this.toModel(record, options)) }
  }

  protected toModel(record: ProviderPullRequestRecord, options: ModelOptions): PullRequest {
    return fromProviderPullRequest(record, this, options)
  }

  protected async getWorkspaceRepoInputs(): Promise<RepositoryInput[]> {
    return (await this.getOpenRepositories()).map(({ owner, name }) => ({ namespace: owner, name }))
  }

  /**
   * Asks the host once per account key. An answer without a user is not kept, so the next call
   * asks again.
   */
  protected override async getProviderCurrentAccount(session: ProviderSession): Promise<Account | undefined> {
    const key = this.getAccountKey(session)
    if (!this.#accounts.has(key)) {
      const { api, token, options } = await this.facadeOf(session)
      const user = await api.getCurrentUser(token, options)
      if (!user) return undefined
      // The url is left out before the account is kept, and so it is absent from the stored copy
      // too.
      const { url: _, ...account } = toItemAccount(user)
      this.#accounts.set(key, account)
    }
    const account = this.#accounts.get(key)
    // The provider is added to a copy. The map keeps the plain account, which restoreAccount
    // writes to storage.
    return account && { ...account, provider: toProviderReference(this) }
  }

  /**
   * The prefix of stored values. It ends with a colon, so that one server's prefix can't be the beginning of another's.
   */
  get #storagePrefix(): string {
    return `${this.key}:`
  }

  /**
   * A different account key gives a different digest, so records of another account are not found
   * under it.
   */
  protected storageKeyOf(session: ProviderSession, record: 'account' | 'workspaces'): string {
    return `${this.#storagePrefix}${digestOf(this.getAccountKey(session))}:${record}`
  }

  /** Uses the account that the last run has stored, or reads and stores it. */
  protected async restoreAccount(session: ProviderSession): Promise<void> {
    const { storage } = this.ctx
    const key = this.storageKeyOf(session, 'account')
    // The stored value is read field by field, since it may be absent or have another shape.
    const stored = recordOf(recordOf(storage.get(key))?.data)
    const id = textOf(stored?.id)
    // An id is enough to use the stored account. Without one, the account is read from the host.
    if (id) {
      const [name, email, avatarUrl, username] = [stored?.name, stored?.email, stored?.avatarUrl, stored?.username].map(
        textOf,
      )
      // Fills the map, so that getProviderCurrentAccount answers without a request.
      this.#accounts.set(this.getAccountKey(session), { id, name, email, avatarUrl, username })
      return
    }
    // This call also puts the account into the map, from which it is stored below. If there is no
    // account, the stored records stay as they are.
    if (!(await this.getProviderCurrentAccount(session))) return
    // Must come before the store, because the prefix also covers the new key. It removes the
    // workspaces records under this prefix as well, so a caller that needs them has to read them
    // first.
    await storage.deleteWithPrefix(this.#storagePrefix)
    await storage.store(key, { v: 1, timestamp: Date.now(), data: this.#accounts.get(this.getAccountKey(session)) })
  }

  async getRepoInfo({ connectionId, owner, name }: Hook.RepositoryReference): Promise<Hook.RepositoryInfo | undefined> {
    const session = await this.resolveReadSessionOrThrow(connectionId)
    if (!session) return undefined
    const { api, token, options } = await this.facadeOf(session)
    // A null from the API becomes undefined, as the return type asks.
    return (await api.getRepo(token, owner, name, undefined, options)) ?? undefined
  }

  protected override async getProviderPullRequest(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    id: string,
  ) {
    return this.readPullRequest(await this.clientOf(session), nameOf(repository), id, { projection: 'point' })
  }

  protected override async getProviderPullRequestsBatch(
    session: ProviderSession,
    targets: readonly Hook.ItemCoordinate[],
    { currentAccount }: Hook.PullRequestBatchOptions,
    signal?: AbortSignal,
  ): Hook.BatchAnswer<PullRequest> {
    // One access serves all targets, so they share the signal and the deferred failures.
    const access = await this.clientOf(session, { signal, deferFailure: true })
    // Each target has its own outcome, so one failed read leaves the others usable.
    return mapSettledWithConcurrency(targets, providerConcurrency, (target) =>
      this.readPullRequest(access, target, target.number, { currentAccount, projection: 'batch' }),
    )
  }

  protected override async searchProviderPullRequests(
    session: ProviderSession,
    text: string,
    repositories: RepositoryDescriptor[] | undefined,
    signal?: AbortSignal,
    { include }: { include?: PullRequestState[] } = {},
  ): Promise<PullRequest[] | undefined> {
    throwIfCancelled(signal)
    // Without given repositories, the search covers the open ones.
    const repos =
      repositories?.map(({ owner, name }) => ({ namespace: owner, name })) ?? (await this.getWorkspaceRepoInputs())
    throwIfCancelled(signal)
    // An empty list that was given has an empty answer. If there are just no open repositories,
    // the answer is undefined, which says that nothing could be searched.
    if (repos.length === 0) return repositories && []
    const states = toProviderPullRequestStates(include)
    // Reads each repository to its last page, since the result has no cursor to go on with.
    const reads = await mapWithConcurrency(repos, providerConcurrency, (repo) =>
      drainPages((cursor) => this.searchRepositoryPage(session, repo, { text, states, cursor, signal })),
    )
    // Checked again after the reads, so that a cancelled search doesn't return a partial list.
    throwIfCancelled(signal)
    return this.toModels({ values: reads.flatMap(({ values }) => values) }, { projection: 'text-search' }).values
  }

  protected async mergeProviderPullRequest(
    session: ProviderSession,
    pullRequest: PullRequest,
    merge?: { mergeMethod?: MergeMethod },
    signal?: AbortSignal,
  ) {
    const { api, token, options } = await this.facadeOf(session, signal)
    return api.mergePullRequest(token, pullRequest, { ...options, mergeMethod: merge?.mergeMethod })
  }
}

/**
 * Chooses the pull request of a branch: the open one, or else the one that changed last. The list must begin with the
 * newest.
 */
export function pickBranchPullRequest(
  pullRequests: readonly PullRequest[],
  include: readonly PullRequestState[] | undefined,
) {
  // A missing or empty `include` lets every state through.
  const candidates = pullRequests.filter(({ state }) => !include?.length || include.includes(state))
  // For a list of [merged, opened] this gives the opened one. For [merged, closed] it gives the
  // merged one, because the first is the newest.
  return candidates.find(({ state }) => state === 'opened') ?? candidates[0]
}

/** How many of a branch's pull requests are looked at to pick one. */
export const branchCandidateLimit = 25
