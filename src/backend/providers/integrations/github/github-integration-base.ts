/*
 * Answers the hooks of `GitHostIntegration` with data from GitHub. Nearly every method takes the
 * same path: `accessOf` turns a session into a `GitHubAccess`, then the app-level client, the
 * facade or one of the helper modules does the read. Repositories and ids are first converted to
 * coordinates, and an id that can't be converted ends the read with undefined. Subclasses supply
 * the API address and the web root. The class keeps no state of its own between calls, and the
 * methods that get no session resolve one first.
 */
import {
  AuthenticationError,
  AuthenticationErrorReason,
  ProviderNotFoundError,
  ProviderReadUnsupportedError,
} from '#backend/providers/clients/core/errors.ts'
import { toTokenWithInfo } from '#backend/providers/clients/core/token.ts'
import { toGitHubPullRequestState } from '#backend/providers/clients/github/model/item-models.ts'
import { toItemAccount } from '#common/providers/models/issue-mappers.ts'
import type { RepositoryDescriptor } from '#common/providers/models/item-parts.ts'
import type { PullRequest, PullRequestState } from '#common/providers/models/pull-request.ts'
import type { MergeMethod } from '#common/providers/pull-request-writes.ts'
import type { AuthFailureDetails } from '#common/providers/reads/read-metadata.ts'
import type {
  IssueSearchCriteria,
  PullRequestSearchCriteria,
  PullRequestStateFilter,
  RepositoriesInput,
} from '#common/providers/search-criteria.ts'
import type { CheckedToken } from '../frame/integration-base.ts'
import type { ProviderSession } from '../frame/session.ts'
import { GitHostIntegration } from '../git-host/git-host-integration.ts'
import type * as Hook from '../git-host/hook-types.ts'
import { toCoordinate, toItemCoordinate, toRepositories } from '../git-host/repository-names.ts'
import type { GitHubAccess } from './access.ts'
import * as batches from './batches.ts'
import {
  listMyIssues,
  listPullRequests,
  listRepositoryIssues,
  searchPullRequests,
  toCounts,
  toGitHubScope,
} from './lists.ts'
import { readSigningKeys } from './signing-keys.ts'
import { toStackLayers, toStacksByPullRequestNumber } from './stacks.ts'

/**
 * The common part of the integrations for GitHub's own service and for Enterprise Servers, without the writes through a
 * named connection.
 */
export abstract class GitHubIntegrationBase extends GitHostIntegration {
  /** The address of the API; undefined for GitHub's own service. */
  protected abstract apiBaseUrlFor(session: ProviderSession): string | undefined
  /**
   * The root of the web pages, without a slash at its end, because paths that begin with one are
   * appended to it.
   */
  protected abstract webRootFor(session: ProviderSession): string

  /**
   * Every read starts here, so both clients get the same address, signal and token. `deferFailure`
   * goes only into `call`, and so has no effect on reads through the facade.
   */
  protected async accessOf(
    session: ProviderSession,
    signal?: AbortSignal,
    deferFailure?: boolean,
  ): Promise<GitHubAccess> {
    const [api, client] = await Promise.all([this.getProvidersApi(), this.authenticationService.apis.github])
    // The client may be absent, and this check lets all callers use it without testing again.
    if (!client) throw new ProviderReadUnsupportedError(this.name, 'no client to read with')
    const token = toTokenWithInfo(this.id, session)
    const options = { baseUrl: this.apiBaseUrlFor(session), signal }
    // `options` is spread into `call`, so a cancellation through `signal` is passed to either
    // client.
    return { client, call: { ...options, integration: this, session: token, deferFailure }, api, token, options }
  }

  /** Checks a token. Only classic tokens and OAuth tokens tell their scopes. */
  override async checkToken(session: ProviderSession): Promise<CheckedToken> {
    const { client, call } = await this.accessOf(session)
    const { login, scopes } = await client.getTokenOwner(call)
    // A token whose owner has no login is not accepted, as there would be no account name to
    // return.
    if (!login) throw new Error(`${this.name} did not confirm the credential`)
    // A classic token can have no scope at all.
    const isClassic = call.session.accessToken.startsWith('ghp_')
    // Undefined scopes and empty scopes differ here. An empty list makes `some` false, so the
    // token is refused. Undefined falls through to `!isClassic`: a classic token is refused, and
    // another kind is accepted because it doesn't tell its scopes. A list with only 'gist' is
    // refused, and one with 'public_repo' passes.
    const readsRepositories = scopes?.some((scope) => scope === 'repo' || scope === 'public_repo') ?? !isClassic
    // It would see no private repository, and every list would stay empty without a word.
    if (!readsRepositories) throw new AuthenticationError(call.session, AuthenticationErrorReason.noAccess)
    return { accountName: login, scopes }
  }

  /**
   * Reads a repository. GraphQL also calls one missing that its organization hides from the token; the REST API tells
   * which is true.
   */
  async getRepoInfo({ connectionId, owner, name, project }: Hook.RepositoryReference) {
    // Without a session there is nothing to read with, and the answer is undefined rather than an
    // error.
    const session = await this.resolveReadSessionOrThrow(connectionId)
    if (!session) return undefined
    const { api, token, options, client, call } = await this.accessOf(session)
    try {
      // The `await` is needed: a promise returned directly would reject outside this `try`, and
      // the check below would never run.
      return await api.getRepo(token, owner, name, project, options)
    } catch (error) {
      // Only "not found" is ambiguous. Any other failure already says what is wrong.
      if (!ProviderNotFoundError.is(error)) throw error
      // Whatever else keeps the REST API from telling proves no absence.
      await client.getRepositoryAccess(call, { owner, repo: name }).catch((refusal: unknown) => {
        // A refusal of another kind explains more than "not found" does, so it is thrown in place
        // of the first error.
        if (!ProviderNotFoundError.is(refusal)) throw refusal
      })
      // Reached when the REST API calls the repository missing as well, and also when it finds it.
      // In both cases the caller gets the first error.
      throw error
    }
  }

  async getStacksByPullRequestNumber(owner: string, repo: string, signal?: AbortSignal) {
    const stacks = await this.#readStacks({ owner, repo }, signal)
    // Undefined means that the stacks could not be read for lack of a session. It is passed on, so
    // callers can tell it from a repository without stacks.
    return stacks && toStacksByPullRequestNumber(stacks)
  }

  async getStackLayersForPullRequest(owner: string, repo: string, number: number, signal?: AbortSignal) {
    const stacks = await this.#readStacks({ owner, repo }, signal)
    return stacks && toStackLayers(stacks, number)
  }

  /**
   * Shared by the two public methods above, which differ only in how they arrange the result.
   * Nothing is kept, so each call reads the stacks again. The session is resolved without a
   * connection id.
   */
  async #readStacks(repository: Hook.RepositoryCoordinate, signal: AbortSignal | undefined) {
    const session = await this.resolveReadSessionOrThrow()
    if (!session) return undefined
    const { client, call } = await this.accessOf(session, signal)
    return client.getRepositoryStacks(call, repository)
  }

  protected override describeRefusal(
    session: ProviderSession,
    { status, detail = '', oauthClientId }: AuthFailureDetails,
  ) {
    // Only a 403 whose detail names the OAuth App restrictions is described. Any other refusal
    // returns undefined. `detail` defaults to an empty string, so the pattern can be tested
    // without a check.
    if (status !== 403 || !/\bOAuth App access restrictions\b/i.test(detail)) return undefined
    // Without a client id there is no page to point to, but the reason is still returned. Encoding
    // keeps the id within one path segment, so that `a/b` becomes `a%2Fb`.
    const remedyUrl =
      oauthClientId &&
      `${this.webRootFor(session)}/settings/connections/applications/${encodeURIComponent(oauthClientId)}`
    return { reason: 'oauth-app-not-allowed' as const, remedyUrl }
  }

  protected override async getProviderCurrentAccount(session: ProviderSession) {
    const { client, call } = await this.accessOf(session)
    return client.getCurrentAccount(call)
  }

  /**
   * The repository is part of the hook, but the lookup here goes by the email alone.
   */
  protected override async getProviderAccountForEmail(
    session: ProviderSession,
    _repository: RepositoryDescriptor,
    email: string,
    options?: { avatarSize?: number },
  ) {
    const { client, call } = await this.accessOf(session)
    return client.getAccountForEmail(call, email, options?.avatarSize)
  }

  protected override async getProviderAccountForCommit(
    session: ProviderSession,
    { owner, name }: RepositoryDescriptor,
    sha: string,
    options?: { avatarSize?: number },
  ) {
    const { client, call } = await this.accessOf(session)
    return client.getAccountForCommit(call, owner, name, sha, options?.avatarSize)
  }

  protected override async getProviderSshSigningKeysForEmails(
    session: ProviderSession,
    _repository: RepositoryDescriptor,
    emails: string[],
  ) {
    return readSigningKeys(await this.accessOf(session), emails)
  }

  protected override async getProviderOrganizationsForUser(session: ProviderSession) {
    const { api, token, options } = await this.accessOf(session)
    const page = await api.getGitHubOrgsForCurrentUser(token, options)
    const root = this.webRootFor(session)
    // The spread keeps the page's paging and whatever else it holds, and only the values are
    // replaced. GitHub names an organization in its web address by its username, so the link is
    // the web root followed by that name.
    return {
      ...page,
      values: page.values.map(({ id, username }) => ({
        id,
        providerId: this.id,
        name: username,
        url: `${root}/${username}`,
      })),
    }
  }

  /**
   * Without `list` the cursor is undefined, which asks for the first page. To read on, the caller
   * passes back the cursor of the page before.
   */
  protected override async getProviderRepositoriesForOrg(
    session: ProviderSession,
    org: string,
    list?: Hook.RepositoryListOptions,
  ) {
    const { api, token, options } = await this.accessOf(session)
    return api.getPagedResult(token, 'getReposForOrgFn', { ...options, org, cursor: list?.cursor })
  }

  protected override async getProviderRepositoriesForUser(session: ProviderSession, list?: Hook.RepositoryListOptions) {
    const { api, token, options } = await this.accessOf(session)
    return api.getPagedResult(token, 'getReposForCurrentUserFn', { ...options, cursor: list?.cursor })
  }

  protected override async getProviderDefaultBranch(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.accessOf(session, signal)
    return client.getDefaultBranch(call, toCoordinate(repository))
  }

  protected override async getProviderRepositoryMetadata(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.accessOf(session, signal)
    return client.getRepositoryMetadata(call, toCoordinate(repository))
  }

  /**
   * An id that isn't made of digits alone gives no coordinate: '12' is read, while '#12' returns
   * undefined without asking for an issue.
   */
  protected override async getProviderIssue(session: ProviderSession, repository: RepositoryDescriptor, id: string) {
    const { client, call } = await this.accessOf(session)
    const item = toItemCoordinate(repository, id)
    return item && client.getIssue(call, item)
  }

  protected override async getProviderPullRequest(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    id: string,
  ) {
    const { client, call } = await this.accessOf(session)
    const item = toItemCoordinate(repository, id)
    return item && client.getPullRequest(call, item)
  }

  /**
   * The link only has to be an object with an owner and a name. The key must be a plain number, so
   * 'ABC-12' returns undefined before any item is requested.
   */
  protected override async getProviderLinkedIssueOrPullRequest(
    session: ProviderSession,
    link: object,
    { key }: { key: string },
  ) {
    const { client, call } = await this.accessOf(session)
    const item = toItemCoordinate(link, key)
    // Issues and pull requests share their numbers.
    const linked = item && (await client.getIssueOrPullRequest(call, item))
    if (!item || !linked) return undefined
    // The first read only settles which kind the number belongs to. A second one gets the full
    // item, by the same call that the direct hooks use.
    return linked.type === 'issue' ? client.getIssue(call, item) : client.getPullRequest(call, item)
  }

  /**
   * `include` uses the model's state names, which are converted to GitHub's. When it is left out,
   * undefined is passed and the client applies its own default.
   */
  protected override async getProviderPullRequestForBranch(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    branch: string,
    options?: Hook.BranchLookupOptions,
  ) {
    const { client, call } = await this.accessOf(session)
    return client.getPullRequestForBranch(
      call,
      { ...toCoordinate(repository), branch },
      options?.include?.map(toGitHubPullRequestState),
    )
  }

  protected override async getProviderPullRequestForCommit(
    session: ProviderSession,
    { owner, name }: RepositoryDescriptor,
    sha: string,
  ) {
    const { client, call } = await this.accessOf(session)
    return client.getPullRequestForCommit(call, owner, name, sha)
  }

  /**
   * Differs from the hook for repositories below only in that it names none.
   */
  protected override async getProviderMyPullRequestsForUser(
    session: ProviderSession,
    options: Hook.PullRequestListOptions,
  ) {
    return listPullRequests(await this.accessOf(session, options.signal), undefined, options)
  }

  protected override async getProviderPullRequestsForRepos(
    session: ProviderSession,
    repos: RepositoriesInput,
    options: Hook.PullRequestListOptions,
  ) {
    return listPullRequests(await this.accessOf(session, options.signal), repos, options)
  }

  protected override async getProviderIssuesForRepos(
    session: ProviderSession,
    repos: RepositoriesInput,
    options: Hook.IssueListOptions,
  ) {
    const access = await this.accessOf(session, options.signal)
    // The account is passed as a function, so it is looked up only if the list asks for it. The
    // address goes along so that the lookup asks the same server as the list. A missing account is
    // passed on as it is.
    return listRepositoryIssues(access, repos, options, async () => {
      const user = await this.getFilterAccount(access.api, session, access.options.baseUrl)
      return user && toItemAccount(user)
    })
  }

  protected override async searchProviderMyIssuesWithTruncation(
    session: ProviderSession,
    scopes: readonly object[] | undefined,
    signal: AbortSignal | undefined,
    options: Hook.IssueListOptions = {},
  ) {
    // Writes each repository as `owner/name`. Undefined scopes stay undefined, while scopes that
    // name no repository leave an empty list, so the two remain distinct for `listMyIssues`.
    const repos = toRepositories(scopes)?.map(({ namespace, name }) => `${namespace}/${name}`)
    return listMyIssues(await this.accessOf(session, signal), repos, options)
  }

  protected override async searchProviderMyPullRequests(
    session: ProviderSession,
    repositories: RepositoryDescriptor[] | undefined,
    signal?: AbortSignal,
    {
      state = 'open',
      includeReviewRequested = true,
    }: { state?: PullRequestStateFilter; includeReviewRequested?: boolean } = {},
  ) {
    // Review requests are included unless the caller turns them off. The other three relationships
    // always apply.
    return searchPullRequests(await this.accessOf(session, signal), toRepositories(repositories), {
      states: [state],
      relationships: [
        'author',
        'assignee',
        'mention',
        ...(includeReviewRequested ? (['review-requested'] as const) : []),
      ],
    })
  }

  protected override async searchProviderPullRequests(
    session: ProviderSession,
    text: string,
    repositories: RepositoryDescriptor[] | undefined,
    signal?: AbortSignal,
    options?: { include?: PullRequestState[] },
  ) {
    // The search says 'open' where the model says 'opened'; the other state names pass unchanged.
    // No `include` means all states. If repositories are given, they bound the search and no
    // relationship is asked for. If they are undefined or empty, it is narrowed to pull requests
    // that the user wrote or is assigned to.
    return searchPullRequests(await this.accessOf(session, signal), toRepositories(repositories), {
      text,
      states: options?.include?.map((state) => (state === 'opened' ? 'open' : state)) ?? ['all'],
      relationships: repositories?.length ? [] : ['author', 'assignee'],
    })
  }

  protected override async searchProviderPullRequestsPage(
    session: ProviderSession,
    query: Hook.PullRequestPageQuery,
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.accessOf(session, signal)
    // `toGitHubScope` is also applied to the scopes of the counts below, so a page and its count
    // come from the same conversion of the criteria.
    return client.searchPullRequestsPage(call, toGitHubScope(query))
  }

  protected override async searchProviderIssuesPage(
    session: ProviderSession,
    query: Hook.IssuePageQuery,
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.accessOf(session, signal)
    return client.searchIssuesPage(call, toGitHubScope(query))
  }

  protected override async countProviderIssues(
    session: ProviderSession,
    scopes: Hook.SearchScope<IssueSearchCriteria>[],
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.accessOf(session, signal)
    return toCounts(await client.countIssues(call, scopes.map(toGitHubScope)))
  }

  protected override async countProviderPullRequests(
    session: ProviderSession,
    scopes: Hook.SearchScope<PullRequestSearchCriteria>[],
    signal?: AbortSignal,
  ) {
    const { client, call } = await this.accessOf(session, signal)
    return toCounts(await client.countPullRequests(call, scopes.map(toGitHubScope)))
  }

  /** Access for a batch, whose server failures are reported once for all items. */
  #batchAccess(session: ProviderSession, signal: AbortSignal | undefined) {
    // The last argument is `deferFailure`. Batch hooks must come through here and not call
    // `accessOf` themselves, or it would be left unset.
    return this.accessOf(session, signal, true)
  }

  protected override async getProviderIssuesBatch(
    session: ProviderSession,
    items: readonly Hook.ItemCoordinate[],
    signal?: AbortSignal,
  ) {
    return batches.readIssues(await this.#batchAccess(session, signal), items)
  }

  protected override async getProviderPullRequestsBatch(
    session: ProviderSession,
    items: readonly Hook.ItemCoordinate[],
    options: Hook.PullRequestBatchOptions,
    signal?: AbortSignal,
  ) {
    return batches.readPullRequests(await this.#batchAccess(session, signal), items, options)
  }

  protected override async getProviderPullRequestsForBranches(
    session: ProviderSession,
    branches: readonly Hook.BranchCoordinate[],
    options: Hook.BranchBatchOptions,
    signal?: AbortSignal,
  ) {
    return batches.readPullRequestsOfBranches(await this.#batchAccess(session, signal), branches, options)
  }

  protected override async getProviderPullRequestsForCommits(
    session: ProviderSession,
    repository: Hook.RepositoryCoordinate,
    shas: readonly string[],
    options: { mergeQueue?: boolean },
    signal?: AbortSignal,
  ) {
    const access = await this.#batchAccess(session, signal)
    // The gate is made from the same signal as the access and is passed down, so that the requests
    // for groups of commits wait for it as well.
    return batches.readPullRequestsOfCommits(access, repository, shas, options, this.commitFanOutGate(signal))
  }

  protected override async getProviderIssuesEtagFields(
    session: ProviderSession,
    items: readonly Hook.ItemCoordinate[],
    options: Hook.IssueEtagOptions,
    signal?: AbortSignal,
  ) {
    return batches.readIssueEtagFields(await this.#batchAccess(session, signal), items, options)
  }

  protected override async getProviderPullRequestsEtagFields(
    session: ProviderSession,
    items: readonly Hook.ItemCoordinate[],
    options: Hook.PullRequestEtagOptions,
    signal?: AbortSignal,
  ) {
    return batches.readPullRequestEtagFields(await this.#batchAccess(session, signal), items, options)
  }

  protected override async getProviderPullRequestCheckLogs(
    session: ProviderSession,
    items: readonly Hook.CheckLogItem[],
    { tailLines }: { tailLines?: number },
    signal?: AbortSignal,
  ) {
    // An undefined `tailLines` falls to the default in `readCheckLogs`, which is 200 lines. The
    // limit of the activity hook below works the same way, with 30.
    return batches.readCheckLogs(await this.#batchAccess(session, signal), items, tailLines)
  }

  protected override async getProviderPullRequestActivity(
    session: ProviderSession,
    items: readonly Hook.ActivityItem[],
    { limit }: { limit?: number },
    signal?: AbortSignal,
  ) {
    return batches.readActivity(await this.#batchAccess(session, signal), items, limit)
  }

  /**
   * Returns false, without sending anything, when the node id or the head's sha is missing. An
   * empty sha counts as missing.
   */
  protected override async mergeProviderPullRequest(
    session: ProviderSession,
    { id, nodeId, refs, stack, repository }: PullRequest,
    options?: { mergeMethod?: MergeMethod },
    signal?: AbortSignal,
  ) {
    const head = refs?.head.sha
    if (!nodeId || !head) return false
    const { client, call } = await this.accessOf(session, signal)
    // A pull request in a stack is merged by its repository and number, another by its node id.
    // Both calls get the head that this model was read with.
    return stack
      ? client.mergeStackedPullRequest(call, { ...repository, number: Number(id) }, head, options?.mergeMethod)
      : client.mergePullRequest(call, nodeId, head, options?.mergeMethod)
  }

  /**
   * Missing data is answered with a failed status rather than an exception, so callers handle it
   * like a failure reported by the queue. The head is required here as it is for a merge.
   */
  protected override async enqueueProviderPullRequest(
    session: ProviderSession,
    { nodeId, refs }: PullRequest,
    signal?: AbortSignal,
  ): Promise<Hook.MergeQueueAnswer> {
    const head = refs?.head.sha
    if (!nodeId || !head)
      return { status: 'failed', reason: 'unknown', message: 'Missing the pull request node id or head' }
    const { client, call } = await this.accessOf(session, signal)
    return client.enqueuePullRequest(call, nodeId, head)
  }

  protected override async dequeueProviderPullRequest(
    session: ProviderSession,
    { nodeId }: PullRequest,
    signal?: AbortSignal,
  ): Promise<Hook.MergeQueueAnswer> {
    // Leaving the queue needs no head, so a pull request whose head is unknown can still be taken
    // out.
    if (!nodeId) return { status: 'failed', reason: 'unknown', message: 'Missing the pull request node id' }
    const { client, call } = await this.accessOf(session, signal)
    return client.dequeuePullRequest(call, nodeId)
  }
}
