/*
 * Implements the integration hooks for a self-hosted Bitbucket on top of the shared base class. A
 * hook typically turns its session into a facade or client bound to that installation and token,
 * makes the request, and hands rows to the base for mapping. Lists are filtered here after a page
 * has been read, so paging follows the server's rows and not the rows that are left. Batch and
 * count hooks settle each target or scope separately. The criteria search also serves the counts,
 * because a count is made by reading pages.
 */
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { type RepositoryDescriptor, toProviderReference } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import type {
  PullRequestFilter,
  PullRequestSearchCriteria,
  PullRequestStateFilter,
  RepositoriesInput,
  RepositoryInput,
} from '#common/providers/search-criteria.ts'
import type { ModelOptions } from '#backend/providers/clients/bitbucket/app/call.ts'
import type { RepositoryName } from '#backend/providers/clients/bitbucket/host/routes.ts'
import { serverRestBase } from '#backend/providers/clients/bitbucket/model/server-records.ts'
import {
  discoverDataCenterProjects,
  discoverDataCenterRepositories,
} from '#backend/providers/clients/bitbucket/search/discovery.ts'
import type { DataCenter } from '#backend/providers/clients/bitbucket/search/listing.ts'
import { searchBitbucketServerPullRequestsPage } from '#backend/providers/clients/bitbucket/search/search-page.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import { pullRequestLocalFilter } from '#backend/providers/clients/facade/local-filter.ts'
import { noCursor } from '#backend/providers/clients/facade/page-cursor.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import type { ProviderSession } from '../frame/session.ts'
import type * as Hook from '../git-host/hook-types.ts'
import { awaitsReviewOf, toProviderPullRequestStates } from '../git-host/pull-request-mapper.ts'
import { readScopesPage } from '../git-host/scope-pages.ts'
import {
  BitbucketIntegrationBase,
  branchCandidateLimit,
  type ClientAccess,
  nameOf,
  pickBranchPullRequest,
} from './bitbucket-integration-base.ts'
import { parseBitbucketServerPullRequestUrl } from './pull-request-urls.ts'
import { confirmServerCredential } from './server-credential.ts'

/** How many pages of a hundred rows are read for a count, because the server has no counts. */
const countPageBudget = 10

/**
 * The integration for one Bitbucket Server or Data Center. A repository's owner is its project's key. There are no
 * issues.
 */
export class BitbucketServerIntegration extends BitbucketIntegrationBase {
  /**
   * The REST base is derived from the session's installation URL, so a server under a context
   * path, or a second server, gets its own base.
   */
  protected apiBaseUrlFor(session: ProviderSession): string {
    return serverRestBase(this.getSelfManagedInstallationUrl(session))
  }

  /**
   * Both the server and the token are part of the key: the same token on two servers, or a new
   * token on the same server, gives a different key. Encoding them as a JSON array keeps the
   * boundary between the two unambiguous.
   */
  protected getAccountKey(session: ProviderSession): string {
    return JSON.stringify([this.apiBaseUrlFor(session), session.accessToken])
  }

  parsePullRequestUrl(address: string) {
    return parseBitbucketServerPullRequestUrl(address, this.id)
  }

  /**
   * Does nothing when there is no session yet.
   */
  protected override async providerOnConnect(): Promise<void> {
    if (this._session) await this.restoreAccount(this._session)
  }

  /**
   * A credential that can't be confirmed makes this throw, and the error goes on to the caller. A
   * confirmed one may still come without a user name, in which case null becomes undefined.
   */
  override async checkToken(session: ProviderSession) {
    const { api, token, options } = await this.facadeOf(session)
    const { username } = await confirmServerCredential(api, token, options)
    return { accountName: username ?? undefined }
  }

  /**
   * Packs the facade's parts into the single value that the discovery and search functions take.
   * The options are spread last, so a field of the same name among them would win.
   */
  async #dataCenterOf(session: ProviderSession, signal?: AbortSignal): Promise<DataCenter> {
    const { api, token, options } = await this.facadeOf(session, signal)
    return { request: api.request, token, connectionId: session.id, ...options }
  }

  protected override async getProviderOrganizationsForUser(
    session: ProviderSession,
  ): Hook.ListAnswer<Hook.ProviderOrganization> {
    // The projects are drained page after page into one list, unlike the repositories below, which
    // go out one page at a time. If the drain stops early, truncated and the metadata tell the
    // caller so.
    const server = await this.#dataCenterOf(session)
    const { values, truncated, metadata } = await drainPages(
      (cursor) => discoverDataCenterProjects(server, cursor),
      undefined,
      { providerId: this.id },
    )
    // The project's id also serves as its name.
    return { values: values.map(({ id, url }) => ({ id, providerId: this.id, name: id, url })), truncated, metadata }
  }

  protected override async getProviderRepositoriesForOrg(
    session: ProviderSession,
    org: string,
    options?: Hook.RepositoryListOptions,
  ) {
    // Reads one page, starting at the caller's cursor, so the caller has to come back with the
    // next cursor to get the rest.
    return discoverDataCenterRepositories(await this.#dataCenterOf(session), { project: org, cursor: options?.cursor })
  }

  protected override async getProviderRepositoriesForUser(
    session: ProviderSession,
    options?: Hook.RepositoryListOptions,
  ) {
    // Without a project the discovery isn't narrowed to one, but the paging is the same as for a
    // single project.
    return discoverDataCenterRepositories(await this.#dataCenterOf(session), { cursor: options?.cursor })
  }

  protected async getProviderDefaultBranch(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.clientOf(session, { signal })
    return client.getServerDefaultBranch(call, nameOf(repository))
  }

  protected async getProviderRepositoryMetadata(
    session: ProviderSession,
    { owner, name }: RepositoryDescriptor,
    signal?: AbortSignal,
  ) {
    const { api, token, options } = await this.facadeOf(session, signal)
    // Only a missing repository is turned into undefined. Other failures, such as a refused token,
    // still throw, so they can't be mistaken for a repository that doesn't exist.
    const found = await orWhenNotFound(api.getRepo(token, owner, name, undefined, options), undefined)
    if (!found) return undefined
    // Being a fork is read off the presence of a parent, so isFork and parent can't contradict
    // each other.
    const parent = found.parent ? { owner: found.parent.namespace, name: found.parent.name } : undefined
    // Owner and name come from the answer and not from the request, so the result carries the
    // server's own spelling.
    return {
      provider: toProviderReference(this),
      owner: found.namespace,
      name: found.name,
      isFork: Boolean(parent),
      parent,
    }
  }

  protected override async getProviderAccountForCommit(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    sha: string,
  ) {
    const { client, call } = await this.clientOf(session)
    return client.getServerAccountForCommit(call, nameOf(repository), sha)
  }

  /**
   * Takes an access that is already open, so the caller decides on its signal and on how failures
   * are handled.
   */
  protected readPullRequest(
    { client, call }: ClientAccess,
    repository: RepositoryName,
    number: number | string,
    options: ModelOptions,
  ) {
    return client.getServerPullRequest(call, repository, number, options)
  }

  protected override async getProviderLinkedIssueOrPullRequest(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    { key: id }: { key: string },
    type?: 'issue' | 'pullrequest',
  ) {
    // An explicit request for an issue ends here without a call to the server. With no type given,
    // the key is read as a pull request's number.
    return type === 'issue' ? undefined : this.getProviderPullRequest(session, repository, id)
  }

  /**
   * Undefined says that there is no such search here, which an empty list would not: that would
   * mean a search that found nothing.
   */
  protected async searchProviderMyIssuesWithTruncation(): Promise<undefined> {
    return undefined
  }

  protected async getProviderPullRequestForBranch(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    branch: string,
    options?: Hook.BranchLookupOptions,
  ) {
    const { client, call } = await this.clientOf(session)
    // A branch may have had several pull requests, so a limited number of candidates is read and
    // pickBranchPullRequest then chooses among them, guided by the caller's include option.
    const { pullRequests } = await client.getServerPullRequestsForBranch(call, nameOf(repository), branch, {
      limit: branchCandidateLimit,
      projection: 'point',
    })
    return pickBranchPullRequest(pullRequests, options?.include)
  }

  protected override async getProviderPullRequestsForBranches(
    session: ProviderSession,
    targets: readonly Hook.BranchCoordinate[],
    options: Hook.BranchBatchOptions,
    signal?: AbortSignal,
  ) {
    // One access is shared by all targets. If opening it fails, the whole batch rejects, because
    // no target has been started yet.
    const { client, call } = await this.clientOf(session, { signal, deferFailure: true })
    // Each target settles for itself: with three targets of which the second fails, the first and
    // third still bring their pull requests.
    return mapSettledWithConcurrency(targets, providerConcurrency, (target) => {
      // Thrown inside the callback so that only this target is rejected. Ignoring the owner
      // instead would return pull requests of the same branch name in the wrong repository.
      if (target.headOwner)
        throw new Error(`Bitbucket Data Center can't find ${target.branch}'s pull requests in a fork by its owner`)
      return client.getServerPullRequestsForBranch(call, target, target.branch, options)
    })
  }

  protected async getProviderPullRequestForCommit(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    sha: string,
    options?: { deferFailure?: boolean },
  ) {
    // Whether a failure is deferred is left to the caller here, while the branch batch above
    // always defers.
    const { client, call } = await this.clientOf(session, { deferFailure: options?.deferFailure })
    return client.getServerPullRequestForCommit(call, nameOf(repository), sha)
  }

  /**
   * Builds the test that the list hooks apply to the rows of a page. Several filters widen the
   * result: with 'author' and 'review-requested' together, a row passes if either one holds.
   */
  async #createFilter(session: ProviderSession, filters: readonly PullRequestFilter[] = []) {
    // Without filters every row passes, and the account isn't looked up at all.
    if (filters.length === 0) return () => true
    const account = await this.getProviderCurrentAccount(session)
    // Going on without an account would leave nobody to compare with, and the empty list would
    // look like a true answer.
    if (!account)
      throw new Error(
        'Unable to resolve the current Bitbucket Data Center account for the requested pull request filters.',
      )
    // Ids are compared with ids only: another person's user name may be a number.
    const isMe = ({ id, username }: { id: string; username: string | null }) =>
      id === account.id || username === account.username
    // A record may have no author, so that is checked before the comparison. Such a record can
    // still pass through its reviewers.
    return (record: ProviderPullRequestRecord) =>
      (filters.includes('author') && record.author !== null && isMe(record.author)) ||
      (filters.includes('review-requested') && awaitsReviewOf(record, isMe))
  }

  protected override async getProviderMyPullRequestsForUser(
    session: ProviderSession,
    { state, filters, cursor, pageSize, projection, signal }: Hook.PullRequestListOptions,
  ): Hook.ListAnswer<PullRequest> {
    const { api, token, options } = await this.facadeOf(session, signal)
    const input = { ...options, states: toProviderPullRequestStates(state), cursor, pageSize }
    const page = await api.getPagedResult(token, 'getBitbucketServerPullRequestsForCurrentUserFn', input)
    // Rows are dropped after the page was read, so a page may hold fewer rows than pageSize, or
    // none, and still have a successor. Callers must go by the paging and not by the number of
    // rows.
    const values = page.values.filter(await this.#createFilter(session, filters))
    // The default paging stands before the spread, so it holds only for a page that brings no
    // paging of its own. After the spread it would end every list at its first page.
    return this.toModels({ paging: { cursor: noCursor, more: false }, ...page, values }, { projection })
  }

  protected override async getProviderPullRequestsForRepos(
    session: ProviderSession,
    repos: RepositoriesInput,
    { state, filters, cursor, pageSize, projection, signal }: Hook.PullRequestListOptions,
  ): Hook.ListAnswer<PullRequest> {
    const { api, token, options } = await this.facadeOf(session, signal)
    // The cursor is left out on purpose: the caller's cursor covers all the repositories together,
    // and each reader below is given its own position.
    const input = { ...options, states: toProviderPullRequestStates(state), pageSize }
    // One reader for each repository. The key names the repository and stays the same from call to
    // call as long as the names do, so a position can be matched to its reader again.
    const readers = this.requireNames(repos).map((repo) => ({
      key: `${repo.namespace}/${repo.name}`,
      scope: { providerId: this.id, repositoryId: `${repo.namespace}/${repo.name}` },
      readPage: (at: string | undefined) => api.getPullRequestsForRepo(token, repo, { ...input, cursor: at }),
    }))
    const page = await readScopesPage(readers, cursor)
    // The filter replaces only the values. The cursor and the rest of the page stay as read,
    // because they describe the rows before filtering.
    return this.toModels(
      { ...page, values: page.values.filter(await this.#createFilter(session, filters)) },
      { projection },
    )
  }

  protected async searchProviderMyPullRequests(
    session: ProviderSession,
    repositories: RepositoryDescriptor[] | undefined,
    signal?: AbortSignal,
    { state }: { state?: PullRequestStateFilter } = {},
  ) {
    // This search covers the whole account only. Undefined tells the caller that a search limited
    // to repositories wasn't done, as opposed to one without results.
    if (repositories) return undefined
    // No filters are passed, so the rows stay as the server's list for the current user gives
    // them, and no account lookup is needed.
    return (
      await drainPages((cursor) =>
        this.getProviderMyPullRequestsForUser(session, { state, cursor, signal, projection: 'search' }),
      )
    ).values
  }

  protected async searchRepositoryPage(
    session: ProviderSession,
    repo: RepositoryInput,
    { text, signal, ...list }: Parameters<BitbucketIntegrationBase['searchRepositoryPage']>[2],
  ) {
    const { api, token, options } = await this.facadeOf(session, signal)
    const page = await api.getPullRequestsForRepo(token, repo, { ...options, ...list })
    // The text is matched here against rows already read, so a page can come back empty although
    // later pages have matches. Its paging is kept for that reason.
    return { ...page, values: page.values.filter(pullRequestLocalFilter({ text })) }
  }

  protected override async searchProviderPullRequestsPage(
    session: ProviderSession,
    { summary, ...query }: Hook.PullRequestPageQuery,
    signal?: AbortSignal,
  ) {
    // The account is needed only for relationships such as 'reviewed-by'. Queries without them
    // save the lookup.
    const currentUser = query.criteria?.relationships?.length
      ? await this.getProviderCurrentAccount(session)
      : undefined
    // summary is taken out of the query above and lives on only as the choice of projection.
    const projection = summary ? 'search-summary' : 'search'
    return searchBitbucketServerPullRequestsPage(await this.#dataCenterOf(session, signal), {
      ...query,
      provider: this,
      currentUser,
      projection,
    })
  }

  protected override countProviderPullRequests(
    session: ProviderSession,
    scopes: Hook.SearchScope<PullRequestSearchCriteria>[],
    signal?: AbortSignal,
  ) {
    // Scopes are counted side by side, each with its own count and cursor, and one that fails
    // doesn't spoil the others.
    return mapSettledWithConcurrency(scopes, providerConcurrency, async (scope): Promise<Hook.SearchCount> => {
      let count = 0
      let cursor: string | undefined
      // With 120 matches in pages of a hundred, the first pass adds 100 and moves the cursor, the
      // second adds 20 and finds no more, and the count is 120. The loop bounds the work for very
      // large scopes.
      for (let pass = 0; pass < countPageBudget; pass++) {
        const page = await this.searchProviderPullRequestsPage(
          session,
          { ...scope, cursor, pageSize: 100, summary: true },
          signal,
        )
        // A truncated page is missing rows, so adding it up would give a number that is too low
        // but looks exact. The first reported failure serves as the message where there is one.
        if (page.truncated)
          throw new Error(page.metadata?.failures?.[0]?.message ?? 'Bitbucket Data Center cut the list short')
        count += page.values.length
        if (!page.hasMore) return { count }
        // Moved only after the page has been counted and is known to have a successor, so no page
        // is added twice.
        cursor = page.cursor
      }
      // Reached when the last permitted page still had a successor. The sum, 1000 after ten full
      // pages, is then a lower bound and is marked as exceeded instead of being returned as a
      // count.
      return { providerLimit: count, exceedsProviderLimit: true }
    })
  }
}
