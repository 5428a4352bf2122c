/*
 * Answers the hooks of the shared git host base class for GitLab. A typical hook turns its session
 * into an access object, which bundles the clients, the token, the address and the signal for one
 * read, then hands the work to a client or to the list, search and batch modules and maps the
 * records to the shared models. The access is built anew for each call, so no session is kept
 * here. The self-hosted variant changes the installation address and inherits the rest.
 */
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import { mapWithConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { ProviderReadUnsupportedError } from '#backend/providers/clients/core/errors.ts'
import { namesEqual } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { toTokenWithInfo } from '#backend/providers/clients/core/token.ts'
import { toIssueShape, toItemAccount } from '#common/providers/models/issue-mappers.ts'
import { toProviderReference, type RepositoryDescriptor } from '#common/providers/models/item-parts.ts'
import type { PullRequest, PullRequestState } from '#common/providers/models/pull-request.ts'
import type { ProviderAccountRecord, ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import type { MergeMethod } from '#common/providers/pull-request-writes.ts'
import type {
  IssueSearchCriteria,
  PullRequestSearchCriteria,
  PullRequestStateFilter,
  RepositoriesInput,
} from '#common/providers/search-criteria.ts'
import type { ProviderSession } from '../frame/session.ts'
import { GitHostIntegration } from '../git-host/git-host-integration.ts'
import type * as Hook from '../git-host/hook-types.ts'
import { fromProviderPullRequest, toProviderPullRequestStates } from '../git-host/pull-request-mapper.ts'
import { toCoordinate, toItemCoordinate, toRepositories } from '../git-host/repository-names.ts'
import type { GitLabAccess } from './access.ts'
import * as batches from './batches.ts'
import { listMyIssues, listMyIssuesOfProjects, listProjectIssues } from './issue-lists.ts'
import { listMyMergeRequests, listProjectMergeRequests } from './merge-request-lists.ts'
import * as searches from './searches.ts'

/**
 * How many e-mail addresses are looked up at the same time for signing keys. Each can take two
 * requests in a row, one for the account and one for its keys.
 */
const signingKeyLookups = 10

/** The integration for GitLab's own service. A repository's owner is the whole path of its group. */
export class GitLabIntegration extends GitHostIntegration {
  /** The installation's address; undefined for GitLab's own service. */
  protected installationUrlFor(_session: ProviderSession): string | undefined {
    // With undefined, the clients get no address of an installation, and no API path is appended
    // in #accessOf.
    return undefined
  }

  async #accessOf(session: ProviderSession, signal?: AbortSignal): Promise<GitLabAccess> {
    const [api, client] = await Promise.all([this.getProvidersApi(), this.authenticationService.apis.gitlab])
    // Throws instead of returning nothing, because callers would take an empty answer to mean that
    // the item doesn't exist.
    if (!client) throw new ProviderReadUnsupportedError(this.name, 'no client to read with')
    const token = toTokenWithInfo(this.id, session)
    const baseUrl = this.installationUrlFor(session)
    return {
      provider: toProviderReference(this),
      client,
      call: { integration: this, session: token, baseUrl: baseUrl && `${baseUrl}/api`, signal },
      api,
      token,
      options: { baseUrl, signal },
      // A function, so the current user is looked up just for the reads that need it.
      getCurrentUser: () => this.getFilterAccount(api, session, baseUrl),
    }
  }

  /**
   * Adds the provider, which the shared account shape lacks. An undefined user stays undefined, so
   * lookups can pass their result straight in.
   */
  #toAccount(user: ProviderAccountRecord | undefined) {
    return user && { ...toItemAccount(user), provider: toProviderReference(this) }
  }

  /**
   * For reads of a single merge request, hence the point projection; batches and searches use
   * their own. An undefined record stays undefined.
   */
  #toPullRequest(record: ProviderPullRequestRecord | undefined) {
    return record && fromProviderPullRequest(record, toProviderReference(this), { projection: 'point' })
  }

  /**
   * Gets a connection id and not a session, so it has to resolve the session itself. Without one
   * the result is undefined.
   */
  async getRepoInfo({ connectionId, owner, name }: Hook.RepositoryReference) {
    const session = await this.resolveReadSessionOrThrow(connectionId)
    if (!session) return undefined
    const { api, token, options } = await this.#accessOf(session)
    return api.getRepo(token, owner, name, undefined, options)
  }

  protected override async providerOnDisconnect(): Promise<void> {
    // Takes the client if there is one already. Without a client there are no caches to reset.
    const client = await this.authenticationService.apis.gitlabIfBuilt
    client?.resetCaches()
  }

  protected override async getProviderCurrentAccount(session: ProviderSession) {
    const { api, token, options } = await this.#accessOf(session)
    return this.#toAccount(await api.getCurrentUser(token, options))
  }

  /**
   * The account for an e-mail address. GitLab's search also matches names, which anybody can choose, so only a user
   * with this public address counts.
   */
  protected override async getProviderAccountForEmail(
    session: ProviderSession,
    _repository: RepositoryDescriptor,
    email: string,
  ) {
    const { client, call } = await this.#accessOf(session)
    return this.#toAccount((await client.findUser(call, email)).find((user) => namesEqual(user.email, email)))
  }

  protected override async getProviderAccountForCommit(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    sha: string,
  ) {
    const { client, call } = await this.#accessOf(session)
    // A commit for which the client finds no account gives undefined.
    return this.#toAccount(await client.getAccountForCommit(call, toCoordinate(repository), sha))
  }

  protected override async getProviderSshSigningKeysForEmails(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    emails: string[],
  ) {
    const { client, call } = await this.#accessOf(session)
    // The entries are keyed by the address in lower case, so look them up that way. An address
    // without an account is left out, whereas an account without keys gets an empty list.
    const found = await mapWithConcurrency(emails, signingKeyLookups, async (email) => {
      const account = await this.getProviderAccountForEmail(session, repository, email)
      const keys = account?.id ? await client.getUserSigningKeys(call, account.id) : undefined
      return keys ? [[email.toLowerCase(), keys.map(({ key }) => key)] as const] : []
    })
    // Flattening by one level removes the empty arrays and leaves the pairs of address and keys
    // whole.
    return new Map(found.flat())
  }

  /**
   * GitLab's groups serve as organizations. The name is the full path of the group, such as
   * acme/web, because that is what counts as the owner of a repository here.
   */
  protected override async getProviderOrganizationsForUser(session: ProviderSession) {
    const { api, token, options } = await this.#accessOf(session)
    const page = await api.getGitlabGroupsForCurrentUser(token, options)
    // Keeps the paging data of the page and replaces just its values.
    return {
      ...page,
      values: page.values.map(({ id, fullPath, webUrl }) => ({ id, providerId: this.id, name: fullPath, url: webUrl })),
    }
  }

  protected override async getProviderRepositoriesForOrg(
    session: ProviderSession,
    org: string,
    list?: Hook.RepositoryListOptions,
  ) {
    const { api, token, options } = await this.#accessOf(session)
    // The cursor comes from the page before; without one the list starts at its beginning.
    return api.getPagedResult(token, 'getReposForOrgFn', { ...options, org, cursor: list?.cursor })
  }

  protected override async getProviderRepositoriesForUser(session: ProviderSession, list?: Hook.RepositoryListOptions) {
    const { api, token, options } = await this.#accessOf(session)
    return api.getPagedResult(token, 'getReposForCurrentUserFn', { ...options, cursor: list?.cursor })
  }

  protected override async getProviderDefaultBranch(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    signal?: AbortSignal,
  ) {
    const { client, call, provider } = await this.#accessOf(session, signal)
    const name = await client.getDefaultBranch(call, toCoordinate(repository))
    // Without a name there is no branch to report, so an object with an empty name never gets out.
    return name ? { provider, name } : undefined
  }

  protected override async getProviderRepositoryMetadata(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    signal?: AbortSignal,
    options?: { fresh?: boolean },
  ) {
    const { client, call, provider } = await this.#accessOf(session, signal)
    // A fresh read turns the backoff off, so that an earlier failure doesn't hold it back.
    const metadata = await client.getRepositoryMetadata(call, toCoordinate(repository), { backoff: !options?.fresh })
    return metadata && { ...metadata, provider }
  }

  protected override async getProviderIssue(session: ProviderSession, repository: object, id: string) {
    const item = toItemCoordinate(repository, id)
    // An id or repository that gives no coordinate ends here, before any client is needed.
    if (!item) return undefined
    const { api, token, options, provider } = await this.#accessOf(session)
    const record = await api.getIssueForRepo(token, { namespace: item.owner, name: item.repo }, item.number, options)
    return record && toIssueShape(record, provider, { projection: 'point' })
  }

  protected override async getProviderPullRequest(session: ProviderSession, repository: object, id: string) {
    const item = toItemCoordinate(repository, id)
    const { client, call } = await this.#accessOf(session)
    // Goes to the app-level client, whereas the issue above is read through the facade. An id that
    // gives no coordinate results in undefined without a request for the merge request.
    return item && this.#toPullRequest(await client.getPullRequest(call, item, item.number))
  }

  /**
   * Reads what a number refers to. Issues and merge requests are numbered separately; without a type the issue is
   * preferred.
   */
  protected override async getProviderLinkedIssueOrPullRequest(
    session: ProviderSession,
    link: object,
    { key }: { key: string },
    type: 'issue' | 'pullrequest' | undefined,
  ) {
    // With an issue 1 and a merge request 1, the key 1 without a type gives the issue. The merge
    // request is read when no issue was found, but not when reading the issue failed, since that
    // error is passed on. With the type issue, a missing one gives undefined.
    const issue = type === 'pullrequest' ? undefined : await this.getProviderIssue(session, link, key)
    return issue ?? (type === 'issue' ? undefined : this.getProviderPullRequest(session, link, key))
  }

  protected override async getProviderPullRequestForBranch(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    branch: string,
    options?: Hook.BranchLookupOptions,
  ) {
    const { client, call } = await this.#accessOf(session)
    // Without a list of states the client gets undefined and not an empty list, which would be a
    // different request.
    const states = options?.include && toProviderPullRequestStates(options.include)
    return this.#toPullRequest(
      await client.getPullRequestForBranch(call, { ...toCoordinate(repository), branch }, states),
    )
  }

  protected override async getProviderPullRequestForCommit(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    sha: string,
    { fresh, deferFailure }: { fresh?: boolean; deferFailure?: boolean } = {},
  ) {
    const { client, call } = await this.#accessOf(session)
    // Backoff is used just for an ordinary lookup. Either option turns it off: a fresh lookup must
    // reach GitLab, and one with a deferred failure leaves the failure to its caller.
    const lookup = { backoff: !fresh && !deferFailure }
    return this.#toPullRequest(
      await client.getPullRequestForCommit({ ...call, deferFailure }, toCoordinate(repository), sha, lookup),
    )
  }

  /**
   * Reads the merge requests of commits. The project is looked up first, so that a failure of that counts once and not
   * for each commit.
   */
  protected override async getProviderPullRequestsForCommits(
    session: ProviderSession,
    repository: Hook.RepositoryCoordinate,
    shas: readonly string[],
    options: { mergeQueue?: boolean },
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.#accessOf(session, signal)
    // The id is not used here. The strict lookup is made for its failure, which ends the method
    // before the commits are read. An empty list of commits needs no project, so it skips the
    // request.
    if (shas.length > 0)
      await client.getProjectId({ ...call, deferFailure: true }, repository, { strict: true, backoff: false })
    return super.getProviderPullRequestsForCommits(session, repository, shas, options, signal)
  }

  protected override async getProviderMyPullRequestsForUser(
    session: ProviderSession,
    options: Hook.PullRequestListOptions,
  ) {
    // The signal goes into the access, from which the list functions take it.
    return listMyMergeRequests(await this.#accessOf(session, options.signal), options)
  }

  protected override async getProviderPullRequestsForRepos(
    session: ProviderSession,
    repos: RepositoriesInput,
    options: Hook.PullRequestListOptions,
  ) {
    return listProjectMergeRequests(await this.#accessOf(session, options.signal), repos, options)
  }

  protected override async getProviderIssuesForRepos(
    session: ProviderSession,
    repos: RepositoriesInput,
    options: Hook.IssueListOptions,
  ) {
    return listProjectIssues(await this.#accessOf(session, options.signal), repos, options)
  }

  protected override async searchProviderMyIssuesWithTruncation(
    session: ProviderSession,
    scopes: readonly object[] | undefined,
    signal: AbortSignal | undefined,
    options: Hook.IssueListOptions = {},
  ) {
    const access = await this.#accessOf(session, signal)
    const repos = toRepositories(scopes)
    // An empty list of repositories is treated like none, so it searches all of the person's
    // issues and doesn't return an empty result.
    return repos?.length ? listMyIssuesOfProjects(access, repos, options) : listMyIssues(access, options)
  }

  protected override async searchProviderMyPullRequests(
    session: ProviderSession,
    repositories: RepositoryDescriptor[] | undefined,
    signal?: AbortSignal,
    options?: { state?: PullRequestStateFilter },
  ) {
    const access = await this.#accessOf(session, signal)
    // Follows the cursor until the pages are used up. A single page would not do, because the
    // repositories are compared afterwards, and the wanted rows may lie on a later page.
    const read = await drainPages((cursor) =>
      listMyMergeRequests(access, {
        state: options?.state,
        filters: ['author', 'assignee', 'review-requested'],
        projection: 'search',
        cursor,
      }),
    )
    // A merge request that the person wrote and is assigned to can arrive as two rows. The address
    // identifies it: the row keeps the place of the first and the data of the last.
    const values = [...new Map(read.values.map((row) => [row.url, row])).values()]
    if (!repositories?.length) return values
    // Owner and name must both match the same repository. Case doesn't matter, so ACME/web finds
    // acme/web. With no repositories given, the line above has already returned everything.
    return values.filter(({ repository }) =>
      repositories.some(({ owner, name }) => namesEqual(repository.owner, owner) && namesEqual(repository.repo, name)),
    )
  }

  protected override async searchProviderPullRequests(
    session: ProviderSession,
    text: string,
    repositories: RepositoryDescriptor[] | undefined,
    signal?: AbortSignal,
    options?: { include?: PullRequestState[] },
  ) {
    // The text is searched across the given repositories; the states are handed over as the caller
    // gave them, undefined included.
    return searches.searchMergeRequestsByText(
      await this.#accessOf(session, signal),
      text,
      repositories,
      options?.include,
    )
  }

  protected override async searchProviderPullRequestsPage(
    session: ProviderSession,
    query: Hook.PullRequestPageQuery,
    signal?: AbortSignal,
  ) {
    // Unlike the search by text above, this takes a whole query and returns one page.
    return searches.searchMergeRequestsPage(await this.#accessOf(session, signal), query)
  }

  protected override async searchProviderIssuesPage(
    session: ProviderSession,
    query: Hook.IssuePageQuery,
    signal?: AbortSignal,
  ) {
    return searches.searchIssuesPage(await this.#accessOf(session, signal), query)
  }

  protected override async countProviderIssues(
    session: ProviderSession,
    scopes: Hook.SearchScope<IssueSearchCriteria>[],
    signal?: AbortSignal,
  ) {
    // The counts are made for all scopes through one access, so they share a token and a signal.
    return searches.countIssues(await this.#accessOf(session, signal), scopes)
  }

  protected override async countProviderPullRequests(
    session: ProviderSession,
    scopes: Hook.SearchScope<PullRequestSearchCriteria>[],
    signal?: AbortSignal,
  ) {
    return searches.countMergeRequests(await this.#accessOf(session, signal), scopes)
  }

  protected override async getProviderIssuesBatch(
    session: ProviderSession,
    items: readonly Hook.ItemCoordinate[],
    signal?: AbortSignal,
  ) {
    // Each issue is a request of its own, and a missing one takes a second request.
    return batches.readIssues(await this.#accessOf(session, signal), items)
  }

  protected override async getProviderPullRequestsBatch(
    session: ProviderSession,
    items: readonly Hook.ItemCoordinate[],
    options: Hook.PullRequestBatchOptions,
    signal?: AbortSignal,
  ) {
    // The options carry the current account, which the mapper needs to tell whether the person
    // wrote the merge request.
    return batches.readPullRequests(await this.#accessOf(session, signal), items, options)
  }

  protected override async getProviderPullRequestsForBranches(
    session: ProviderSession,
    branches: readonly Hook.BranchCoordinate[],
    options: Hook.BranchBatchOptions,
    signal?: AbortSignal,
  ) {
    // Costs a search for each branch and then a read for each merge request found.
    return batches.readPullRequestsOfBranches(await this.#accessOf(session, signal), branches, options)
  }

  protected override async getProviderIssuesEtagFields(
    session: ProviderSession,
    items: readonly Hook.ItemCoordinate[],
    options: Hook.IssueEtagOptions,
    signal?: AbortSignal,
  ) {
    // The cheap counterpart to getProviderIssuesBatch: it reads several issues of a project in one
    // request, and just the fields that go into an etag.
    return batches.readIssueEtagFields(await this.#accessOf(session, signal), items, options)
  }

  protected override async getProviderPullRequestsEtagFields(
    session: ProviderSession,
    items: readonly Hook.ItemCoordinate[],
    options: Hook.PullRequestEtagOptions,
    signal?: AbortSignal,
  ) {
    // Must stay in step with the full read of merge requests. If the two yield different values
    // for the same state, an etag no longer matches and unchanged items are read in full again.
    return batches.readPullRequestEtagFields(await this.#accessOf(session, signal), items, options)
  }

  protected override async mergeProviderPullRequest(
    session: ProviderSession,
    pullRequest: PullRequest,
    merge?: { mergeMethod?: MergeMethod },
    signal?: AbortSignal,
  ) {
    const { api, token, options } = await this.#accessOf(session, signal)
    // Passes the whole pull request, because it carries the head that the person saw. If the
    // branch has moved on since, the result is false and nothing is merged. Without merge options
    // the spread adds nothing.
    return api.mergePullRequest(token, pullRequest, { ...options, ...merge })
  }
}

/** The integration for one self-managed installation, which may lie under a path of its host. */
export class GitLabSelfHostedIntegration extends GitLabIntegration {
  protected override installationUrlFor(session: ProviderSession): string {
    return this.getSelfManagedInstallationUrl(session).replace(/\/api(?:\/v4)?$/, '')
  }
}
