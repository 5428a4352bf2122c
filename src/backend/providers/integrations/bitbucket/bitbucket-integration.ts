/*
 * Reads Bitbucket Cloud through the shared base, with chunked requests where the client can read
 * several items at once. On connect it restores the account and the workspaces from storage, or
 * reads them from the host. The workspaces then decide how the user's pull requests are found: by
 * author across each workspace, and repository by repository for the rest. List methods build one
 * reader per scope, let readScopesPage combine them under one cursor, and map the page with
 * toModels. Batch methods defer failures and answer for each target separately.
 */
import { ChunkIterator } from '#common/collections/iterators.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { recordOf } from '#common/json/read.ts'
import type { RepositoryDescriptor } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import type { PullRequestStateFilter, RepositoriesInput, RepositoryInput } from '#common/providers/search-criteria.ts'
import type { ModelOptions } from '#backend/providers/clients/bitbucket/app/call.ts'
import type { RepositoryName } from '#backend/providers/clients/bitbucket/host/routes.ts'
import {
  BitbucketCommitLinksAppMissingError,
  BitbucketCommitNotFoundError,
} from '#backend/providers/clients/bitbucket/app/cloud-commits.ts'
import { maxBranchesPerRequest } from '#backend/providers/clients/bitbucket/app/cloud-pull-requests.ts'
import { mostPullRequestsPerPage } from '#backend/providers/clients/bitbucket/host/cloud-pull-requests.ts'
import { bitbucketEtagFields, toCloudPullRequest } from '#backend/providers/clients/bitbucket/model/cloud-models.ts'
import { bitbucketApiUrl, bitbucketSiteUrl } from '#backend/providers/clients/bitbucket/model/cloud-records.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { ProviderReadUnsupportedError } from '#backend/providers/clients/core/errors.ts'
import { type BranchPullRequests, namesEqual } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import type { ProviderSession } from '../frame/session.ts'
import { readPullRequestsBatched } from '../git-host/batches.ts'
import type * as Hook from '../git-host/hook-types.ts'
import { readScopesPage, withGaps } from '../git-host/scope-pages.ts'
import {
  BitbucketIntegrationBase,
  branchCandidateLimit,
  type ClientAccess,
  nameOf,
  pickBranchPullRequest,
} from './bitbucket-integration-base.ts'
import { authoredInWorkspace, distinctByUrl, inRepository } from './cloud-lists.ts'
import { parseBitbucketCloudPullRequestUrl } from './pull-request-urls.ts'

/**
 * Both the cached and the stored form of the list. Metadata is present when the read reported
 * something about it, such as that it is partial.
 */
interface Workspaces {
  values: { id: string; key: string; slug: string; name: string }[]
  metadata?: ProviderReadMetadata
}

/**
 * A list without metadata counts as complete.
 */
const isComplete = ({ metadata }: Workspaces) => !metadata || metadata.completeness === 'complete'

/**
 * Pairs by position, so `found` must be in the order of `numbers`. With [7, 9] and a single found
 * value, 7 gets that value and 9 gets undefined.
 */
const byNumber = <Value>(numbers: readonly number[], found: readonly Value[]) =>
  new Map(numbers.map((number, index) => [number, found[index]]))

/** The integration for Bitbucket Cloud. */
export class BitbucketIntegration extends BitbucketIntegrationBase {
  /** Workspaces by access token. Only complete lists are kept. */
  readonly #workspaces = new Map<string, Workspaces>()

  protected apiBaseUrlFor(): string {
    return bitbucketApiUrl
  }

  /**
   * The token itself is the key, so a new token starts without a cached account or stored records.
   */
  protected getAccountKey(session: ProviderSession): string {
    return session.accessToken
  }

  parsePullRequestUrl(address: string) {
    return parseBitbucketCloudPullRequestUrl(address, this.id)
  }

  /** Checks a token at the host, because the account that is stored for it doesn't show whether it is still valid. */
  override async checkToken(session: ProviderSession) {
    const { api, token } = await this.facadeOf(session)
    // Asks the API directly, because getProviderCurrentAccount could answer from its map without a
    // request.
    const user = await api.getCurrentUser(token)
    if (!user?.id) throw new Error(`${this.name} did not confirm the credential`)
    return { accountName: user.username ?? user.name ?? undefined }
  }

  /**
   * Prepares the account and the workspaces. With both in storage, no request is needed.
   */
  protected override async providerOnConnect(): Promise<void> {
    const session = this._session
    if (!session) return
    // Has to be read before restoreAccount, which deletes this record when no account is stored.
    const stored = recordOf(recordOf(this.ctx.storage.get(this.storageKeyOf(session, 'workspaces')))?.data) as
      | Workspaces
      | undefined
    await this.restoreAccount(session)
    // The metadata can be dropped because the list is complete. The values are copied into a new
    // array, so the cache doesn't share it with the storage.
    if (Array.isArray(stored?.values) && isComplete(stored))
      this.#workspaces.set(session.accessToken, { values: [...stored.values] })
    else await this.#readWorkspacesAfresh(session)
  }

  /**
   * Skips the cache, and replaces the cached and the stored list if the new one is complete.
   */
  async #readWorkspacesAfresh(session: ProviderSession): Promise<Workspaces> {
    const data = await this.getProviderResourcesForCurrentUser(session, true)
    // A partial list is still returned, but it doesn't replace a complete one in storage.
    if (isComplete(data))
      await this.ctx.storage.store(this.storageKeyOf(session, 'workspaces'), { v: 2, timestamp: Date.now(), data })
    return data
  }

  /**
   * Answers from the cache unless forced. Callers must look at the metadata, since the list may be
   * partial.
   */
  protected async getProviderResourcesForCurrentUser(session: ProviderSession, force = false): Promise<Workspaces> {
    const cached = force ? undefined : this.#workspaces.get(session.accessToken)
    if (cached) return cached
    const { api, token } = await this.facadeOf(session)
    const { values, paging, metadata } = await api.getBitbucketResourcesForCurrentUser(token)
    // Truncated paging makes the list partial even if the API reported no metadata. An empty name
    // is replaced by the slug.
    const workspaces = {
      values: values.map(({ id, slug, name }) => ({ id, key: id, slug, name: name || slug })),
      metadata: paging.truncated ? mergeCompleteness(metadata, { completeness: 'partial' }) : metadata,
    }
    // A partial list is not cached, so the next call reads again and may get all of it.
    if (isComplete(workspaces)) this.#workspaces.set(session.accessToken, workspaces)
    return workspaces
  }

  /**
   * The user's workspaces. They are named by their slugs, by which repositories are requested. This read also finds
   * workspaces that were joined since.
   */
  protected override async getProviderOrganizationsForUser(
    session: ProviderSession,
  ): Hook.ListAnswer<Hook.ProviderOrganization> {
    // The read is forced, and so also refreshes the workspaces that the pull request lists use.
    const { values, metadata } = await this.#readWorkspacesAfresh(session)
    return {
      values: values.map(({ id, slug }) => ({
        id,
        providerId: this.id,
        name: slug,
        url: bitbucketSiteUrl + path`/${slug}`,
      })),
      metadata,
    }
  }

  protected override async getProviderRepositoriesForOrg(
    session: ProviderSession,
    org: string,
    { cursor }: Hook.RepositoryListOptions = {},
  ) {
    const { api, token } = await this.facadeOf(session)
    // Reads one page; the caller passes the cursor of the next one.
    return api.getPagedResult(token, 'getReposForOrgFn', { org, cursor })
  }

  protected async getProviderDefaultBranch(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.clientOf(session, { signal })
    return client.getDefaultBranch(call, nameOf(repository))
  }

  protected async getProviderRepositoryMetadata(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.clientOf(session, { signal })
    return client.getRepositoryMetadata(call, nameOf(repository))
  }

  protected override async getProviderAccountForCommit(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    sha: string,
  ) {
    const { client, call } = await this.clientOf(session)
    return client.getAccountForCommit(call, nameOf(repository), sha)
  }

  /**
   * Replaces the base's mapping, so toModels gives Cloud models for lists and text searches alike.
   */
  protected override toModel(record: ProviderPullRequestRecord, options: ModelOptions): PullRequest {
    return toCloudPullRequest(record, this, options)
  }

  /**
   * Used for single pull requests. Batches are overridden below and don't come through here.
   */
  protected readPullRequest(
    { client, call }: ClientAccess,
    repository: RepositoryName,
    number: number | string,
    options: ModelOptions,
  ) {
    return client.getPullRequest(call, repository, number, options)
  }

  /**
   * Reads several pull requests of a repository in one request, where the base makes one request
   * per target.
   */
  protected override async getProviderPullRequestsBatch(
    session: ProviderSession,
    targets: readonly Hook.ItemCoordinate[],
    { currentAccount }: Hook.PullRequestBatchOptions,
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.clientOf(session, { signal, deferFailure: true })
    const options = { currentAccount, projection: 'batch' } as const
    // The answer is keyed by number, so that readPullRequestsBatched can find the value of each
    // target.
    const readChunk = async (repository: RepositoryName, numbers: number[]) =>
      byNumber(numbers, await client.getPullRequests(call, repository, numbers, options))
    // The client already returns models, so the last function has nothing to convert.
    return readPullRequestsBatched(targets, mostPullRequestsPerPage, readChunk, (pullRequest) => pullRequest)
  }

  protected override async getProviderPullRequestsEtagFields(
    session: ProviderSession,
    targets: readonly Hook.ItemCoordinate[],
    { etagIncludes }: Hook.PullRequestEtagOptions,
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.clientOf(session, { signal, deferFailure: true })
    const readChunk = async (repository: RepositoryName, numbers: number[]) =>
      byNumber(numbers, await client.getPullRequestsEtagFields(call, repository, numbers, etagIncludes))
    // Unlike the batch above, the client returns raw records here, which are turned into etag
    // fields one at a time.
    return readPullRequestsBatched(targets, mostPullRequestsPerPage, readChunk, (raw) =>
      bitbucketEtagFields(raw, etagIncludes),
    )
  }

  protected async getProviderPullRequestForBranch(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    branch: string,
    options?: Hook.BranchLookupOptions,
  ) {
    const { client, call } = await this.clientOf(session)
    // One branch is asked for, so the first answer is the one. Several candidates are requested
    // because the choice between them is made afterwards.
    const [found] = await client.getPullRequestsForBranches(call, nameOf(repository), [{ branch }], {
      limit: branchCandidateLimit,
      projection: 'point',
    })
    // If nothing was found, the list is empty and the result is undefined.
    return pickBranchPullRequest(found?.pullRequests ?? [], options?.include)
  }

  protected override async getProviderPullRequestsForBranches(
    session: ProviderSession,
    targets: readonly Hook.BranchCoordinate[],
    options: Hook.BranchBatchOptions,
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.clientOf(session, { signal, deferFailure: true })
    // A request covers branches of one repository, so the targets are grouped first. The key keeps
    // upper and lower case, so two spellings of a repository just make two groups.
    const byRepository = Map.groupBy(targets, ({ owner, repo }) => `${owner}/${repo}`)
    // A group with one target more than maxBranchesPerRequest makes two chunks, the second with a
    // single target.
    const chunks = [...byRepository.values()].flatMap((group) => [...new ChunkIterator(group, maxBranchesPerRequest)])
    // Keyed by the target object, so it doesn't matter which chunk finishes first.
    const answers = new Map<Hook.BranchCoordinate, SettledItem<BranchPullRequests<PullRequest>>>()
    await mapSettledWithConcurrency(chunks, providerConcurrency, async (heads) => {
      // All heads of a chunk share a repository, so the first one names it. A failure is caught as
      // a value here, so that it can be recorded for every head of the chunk.
      const [read] = await Promise.allSettled([client.getPullRequestsForBranches(call, heads[0]!, heads, options)])
      // Answers are matched to heads by position: the second head gets the second value.
      for (const [index, head] of heads.entries())
        answers.set(head, read.status === 'rejected' ? read : { status: 'fulfilled', value: read.value[index] })
    })
    // Puts the answers back into the order of the targets.
    return targets.map((target) => answers.get(target)!)
  }

  protected async getProviderPullRequestForCommit(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    sha: string,
    options?: { deferFailure?: boolean },
  ) {
    const { client, call } = await this.clientOf(session, { deferFailure: options?.deferFailure })
    return client.getPullRequestForCommit(call, nameOf(repository), sha)
  }

  /**
   * Reads the pull requests of commits. A 404 means that a commit is unknown only if the repository answers other
   * requests, which the whole batch can show.
   */
  protected override async getProviderPullRequestsForCommits(
    session: ProviderSession,
    repository: Hook.RepositoryCoordinate,
    shas: readonly string[],
    options: { mergeQueue?: boolean },
    signal?: AbortSignal,
  ): Hook.BatchAnswer<PullRequest> {
    // The inherited read gives one settled item per commit. What follows only reinterprets its
    // failures.
    const items = await super.getProviderPullRequestsForCommits(session, repository, shas, options, signal)
    if (!items) return undefined
    const { client, call } = await this.clientOf(session)
    // Has the same indexes as `items`, which the last step relies on.
    const reasons = items.map((item) => (item.status === 'rejected' ? item.reason : undefined))
    const appMissing = reasons.find((reason) => reason instanceof BitbucketCommitLinksAppMissingError)
    // Notifies once for the batch, with the first such failure, even if many commits failed for
    // the same reason.
    if (appMissing) client.notifyCommitLinksAppMissing(repository.owner, appMissing.commitUrl)
    // With no success in the batch and no sign that the repository is indexed, a 404 may concern
    // the repository itself, so the failures stay failures.
    if (!items.some(({ status }) => status === 'fulfilled') && !client.isRepositoryIndexed(call.session, repository))
      return items
    // An unknown commit has no pull request, which is an answer and not an error. Of [found, not
    // found, timed out], the second becomes an undefined value and the third stays rejected.
    return items.map((item, index) =>
      reasons[index] instanceof BitbucketCommitNotFoundError ? { status: 'fulfilled', value: undefined } : item,
    )
  }

  /**
   * The user's pull requests. Reviews are found only in the open repositories, and so are pull requests that the user
   * wrote outside of their workspaces.
   */
  protected override async getProviderMyPullRequestsForUser(
    session: ProviderSession,
    options: Hook.PullRequestListOptions,
  ): Hook.ListAnswer<PullRequest> {
    const currentAccount = await this.getProviderCurrentAccount(session)
    if (!currentAccount) return undefined
    const { id } = currentAccount
    const facade = await this.facadeOf(session)
    // An empty filter list means the same as none: both authored and reviewed pull requests.
    const filters = options.filters?.length ? options.filters : undefined
    // Workspaces are needed only for authored pull requests, so they aren't read for other
    // filters.
    const workspaces =
      !filters || filters.includes('author') ? await this.getProviderResourcesForCurrentUser(session) : undefined
    const open = await this.getWorkspaceRepoInputs()
    // Open repositories inside a workspace are covered by that workspace's reader. With the
    // workspace 'team' and the open repositories team/app and other/lib, only other/lib remains.
    // If workspaces weren't read, nothing does.
    const elsewhere = open.filter(
      ({ namespace }) => workspaces && !workspaces.values.some(({ slug }) => namesEqual(slug, namespace)),
    )
    const reviewed = !filters || filters.includes('review-requested') ? open : []
    // The role depends on the filters: an explicit filter asks for 'review-requested', and the
    // unfiltered list asks for 'reviewer'.
    const readers = [
      ...(workspaces?.values ?? []).map(({ slug }) => authoredInWorkspace(facade, id, slug, options)),
      ...elsewhere.map((repo) => inRepository(facade, repo, { id, role: 'author' }, options)),
      ...reviewed.map((repo) =>
        inRepository(facade, repo, { id, role: filters ? 'review-requested' : 'reviewer' }, options),
      ),
    ]
    // If the workspace list is partial, its metadata marks the page, since pull requests of the
    // unlisted workspaces can be absent.
    const page = withGaps(await readScopesPage(readers, options.cursor), workspaces?.metadata)
    // Two readers can find the same pull request. Duplicates are removed within this page only, so
    // a caller that joins pages has to do it again.
    return this.toModels(
      { ...page, values: distinctByUrl(page.values) },
      { projection: options.projection, currentAccount },
    )
  }

  protected override async getProviderPullRequestsForRepos(
    session: ProviderSession,
    repos: RepositoriesInput,
    options: Hook.PullRequestListOptions,
  ): Hook.ListAnswer<PullRequest> {
    const facade = await this.facadeOf(session)
    // The account is needed only to apply filters, so an unfiltered list doesn't look it up.
    const currentAccount = options.filters?.length ? await this.getProviderCurrentAccount(session) : undefined
    const people = currentAccount
      ? (options.filters ?? []).map((role) => ({ id: currentAccount.id, role }))
      : [undefined]
    // One reader for each pair of repository and role: two repositories with two filters make
    // four. Without filters, each repository has one reader for everybody's pull requests.
    const readers = this.requireNames(repos).flatMap((repo) =>
      people.map((person) => inRepository(facade, repo, person, options)),
    )
    const page = await readScopesPage(readers, options.cursor)
    // A pull request that fits two roles comes from two readers, so it is reduced to one by its
    // URL.
    return this.toModels(
      { ...page, values: distinctByUrl(page.values) },
      { projection: options.projection, currentAccount },
    )
  }

  protected async searchProviderMyPullRequests(
    session: ProviderSession,
    repositories: RepositoryDescriptor[] | undefined,
    signal?: AbortSignal,
    { state, includeReviewRequested }: { state?: PullRequestStateFilter; includeReviewRequested?: boolean } = {},
  ) {
    // This search covers the whole account, so it gives no answer for chosen repositories.
    if (repositories) return undefined
    // Leaving the filters out makes the list include reviews as well. Otherwise it is limited to
    // the author.
    const options = {
      state,
      signal,
      filters: includeReviewRequested ? undefined : (['author'] as const),
      projection: 'search',
    } as const
    // Reads page after page through the user's list until no cursor is left.
    const { values } = await drainPages((cursor) =>
      this.getProviderMyPullRequestsForUser(session, { ...options, cursor }),
    )
    // The pages were made distinct one by one, so a pull request may still occur on two of them.
    return distinctByUrl(values)
  }

  protected async searchRepositoryPage(
    session: ProviderSession,
    repo: RepositoryInput,
    { text, ...options }: Parameters<BitbucketIntegrationBase['searchRepositoryPage']>[2],
  ) {
    const { api, token } = await this.facadeOf(session)
    // The text goes in as `query`, and the states, cursor and signal are passed on unchanged.
    return api.getPullRequestsForRepo(token, repo, { ...options, query: text })
  }

  protected override async getProviderIssue(session: ProviderSession, repository: RepositoryDescriptor, id: string) {
    const { client, call } = await this.clientOf(session)
    return client.getIssue(call, nameOf(repository), id)
  }

  protected override async getProviderLinkedIssueOrPullRequest(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    { key: id }: { key: string },
    type?: 'issue' | 'pullrequest',
  ) {
    const { client, call } = await this.clientOf(session)
    // The type is optional; without it the client gets just the id, which could belong to either
    // kind.
    return client.getIssueOrPullRequest(call, nameOf(repository), id, type)
  }

  protected override async getProviderIssuesBatch(
    session: ProviderSession,
    targets: readonly Hook.ItemCoordinate[],
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.clientOf(session, { signal, deferFailure: true })
    // Issues are read one per request, unlike pull requests, and each has its own outcome.
    return mapSettledWithConcurrency(targets, providerConcurrency, (target) =>
      client.getIssue(call, target, target.number, 'batch'),
    )
  }

  protected override async getProviderIssuesForRepos(
    session: ProviderSession,
    repos: RepositoriesInput,
    options: Hook.IssueListOptions,
  ): Promise<Hook.RepositoryIssuesPage> {
    const { state, filters = [], includeAllAssignees, signal } = options
    const { client, call } = await this.clientOf(session, { signal })
    const account = await this.getProviderCurrentAccount(session)
    // Without filters, or with the assignee filter extended to all assignees, the list isn't
    // limited to the user.
    const takesAnybody = filters.length === 0 || (includeAllAssignees && filters.includes('assignee'))
    // Undefined lets the issues of everybody through. Otherwise the account and the filters go to
    // the client, which narrows the list.
    const concerning = account && !takesAnybody ? { accountId: account.id, filters } : undefined
    // One reader per repository. The key tells the repositories apart, so it contains both owner
    // and name.
    const readers = this.requireNames(repos).map(({ namespace: owner, name: repo }) => ({
      key: `${owner}/${repo}`,
      scope: { providerId: this.id, repositoryId: `${owner}/${repo}` },
      readPage: (cursor: string | undefined) =>
        client.getIssuesPage(call, { owner, repo }, { state, concerning, cursor }),
    }))
    const page = await readScopesPage(readers, options.cursor)
    // The user is the same account in every repository, so it is repeated once per issue to keep
    // viewers parallel to the values.
    return { ...page, viewers: page.values.map(() => account) }
  }

  protected async searchProviderMyIssuesWithTruncation(
    session: ProviderSession,
    repositories: readonly RepositoryDescriptor[] | undefined,
    signal: AbortSignal | undefined,
  ) {
    // An empty list is refused like a missing one, because both would mean a search of the whole
    // account.
    if (!repositories?.length) {
      throw new ProviderReadUnsupportedError(
        this.name,
        'there is no account-wide issue search — open a repository to list its issues.',
      )
    }
    const account = await this.getProviderCurrentAccount(session)
    // An account without a username gets no answer, even though the request below uses its id.
    if (!account?.username) return undefined
    const { client, call } = await this.clientOf(session, { signal })
    const lists = await mapWithConcurrency(repositories, providerConcurrency, (each) =>
      client.getUsersIssuesForRepo(call, account.id, nameOf(each)),
    )
    // One shortened list is enough to mark the whole result as truncated.
    return { values: lists.flatMap(({ values }) => values), truncated: lists.some(({ truncated }) => truncated) }
  }
}
