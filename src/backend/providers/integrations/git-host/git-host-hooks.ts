/*
 * Sets out what a git host must and may implement, and supplies shared steps around it. Abstract
 * hooks are required; optional ones are declared without a body, so they are undefined at run time
 * until a subclass defines them, and the support getters test for exactly that. The concrete
 * methods give defaults that a host can override: a batch of commit lookups made of single ones,
 * coordinates passed through as they are, and an organization turned into the list of its
 * repositories. The class's own lasting state is a map of current-user reads, keyed by session.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { isAzureIntegration } from '#common/providers/integration-ids.ts'
import type { IssueEtagFields, PullRequestEtagFields } from '../frame/etag-fields.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type { Account, RepositoryDescriptor } from '#common/providers/models/item-parts.ts'
import type { PullRequest, PullRequestState } from '#common/providers/models/pull-request.ts'
import type { MergeMethod } from '#common/providers/pull-request-writes.ts'
import type { ProviderAccountRecord, ProviderRepositoryRecord } from '#common/providers/provider-records.ts'
import type { CheckLogAnswer, PullRequestActivityPage } from '#common/providers/pull-request-activity.ts'
import type {
  IssueSearchCriteria,
  PullRequestSearchCriteria,
  PullRequestStateFilter,
  RepositoriesInput,
} from '#common/providers/search-criteria.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { ProviderReadUnsupportedError } from '#backend/providers/clients/core/errors.ts'
import type { BranchPullRequests } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { toTokenWithInfo } from '#backend/providers/clients/core/token.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import type { PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import { IntegrationBase } from '../frame/integration-base.ts'
import { placeRemote } from '../frame/remote-connections.ts'
import { domainsMatch, type ProviderSession } from '../frame/session.ts'
import { createFanOutGate } from './commit-lookups.ts'
import type * as Hook from './hook-types.ts'

/**
 * The page limit for listing an organization's repositories. A listing that is still truncated at
 * this limit fails in `resolveRepositoryInputs`.
 */
const repositoryPageBudget = 100

/**
 * The reads and writes that each git host implements. Such a hook gets its session and may throw; `GitHostIntegration`
 * does the rest. A read whose optional hook is missing is reported as not supported.
 */
export abstract class GitHostHooks extends IntegrationBase {
  readonly type = 'git'
  /**
   * Holds promises rather than accounts, so callers that ask at the same time share one read.
   */
  readonly #filterAccounts = new Map<string, Promise<ProviderAccountRecord | undefined>>()

  /**
   * Reads a repository. Undefined without a session. Throws `ProviderNotFoundError` for a repository that does not
   * exist.
   */
  abstract getRepoInfo(repository: Hook.RepositoryReference): Promise<Hook.RepositoryInfo | undefined>

  /**
   * May throw: `getDefaultBranch` answers a failure with undefined. `ProviderNotFoundError` has a
   * special role there, because it lets that undefined stay cached, while any other error leaves
   * the next call free to ask again.
   */
  protected abstract getProviderDefaultBranch(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    signal?: AbortSignal,
  ): Promise<Hook.DefaultBranch | undefined>

  /**
   * `fresh` is true when the caller passed `expiryOverride: true`. A maximum age in milliseconds
   * or any other number leaves it false and concerns the cache alone.
   */
  protected abstract getProviderRepositoryMetadata(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    signal?: AbortSignal,
    options?: { fresh?: boolean },
  ): Promise<Hook.RepositoryMetadata | undefined>

  /**
   * `options` holds what the host needs to know. `getPullRequestForBranch` takes out
   * `expiryOverride` and `throwOnError` before it calls this hook.
   */
  protected abstract getProviderPullRequestForBranch(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    branch: string,
    options?: Hook.BranchLookupOptions,
  ): Promise<PullRequest | undefined>

  /**
   * Reads the pull request of a commit. `deferFailure` is set for one of a batch, which reports a server failure only
   * once.
   */
  protected abstract getProviderPullRequestForCommit(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    sha: string,
    options?: { fresh?: boolean; deferFailure?: boolean },
  ): Promise<PullRequest | undefined>

  /**
   * Undefined `repositories` means that the caller named none, which differs from an empty list. A
   * single repository arrives as a list of one.
   */
  protected abstract searchProviderMyPullRequests(
    session: ProviderSession,
    repositories: RepositoryDescriptor[] | undefined,
    signal?: AbortSignal,
    options?: { state?: PullRequestStateFilter; includeReviewRequested?: boolean },
  ): Promise<PullRequest[] | undefined>

  /**
   * The caller of `mergePullRequest` can't tell a false from an exception, since both come out as
   * false. The exception is still counted for the connection, so throw for a failure of the host.
   */
  protected abstract mergeProviderPullRequest(
    session: ProviderSession,
    pullRequest: PullRequest,
    options?: { mergeMethod?: MergeMethod },
    signal?: AbortSignal,
  ): Promise<boolean>

  /**
   * Without this hook, `enqueuePullRequest` answers 'unsupported' before it looks for a session.
   * An exception becomes a failed answer with the error's message, except for a cancellation,
   * which is passed on.
   */
  protected enqueueProviderPullRequest?(
    session: ProviderSession,
    pullRequest: PullRequest,
    signal?: AbortSignal,
  ): Promise<Hook.MergeQueueAnswer>
  protected dequeueProviderPullRequest?(
    session: ProviderSession,
    pullRequest: PullRequest,
    signal?: AbortSignal,
  ): Promise<Hook.MergeQueueAnswer>

  protected getProviderIssue?(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    id: string,
  ): Promise<Issue | undefined>

  protected getProviderAccountForEmail?(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    email: string,
    options?: { avatarSize?: number },
  ): Promise<Account | undefined>

  /** Reads the author of a commit. One without an account has no id. */
  protected getProviderAccountForCommit?(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    sha: string,
    options?: { avatarSize?: number },
  ): Promise<Hook.CommitAuthor | undefined>

  /** Reads the texts of public keys, by e-mail address in lower case. */
  protected getProviderSshSigningKeysForEmails?(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    emails: string[],
  ): Promise<Map<string, string[]>>

  /**
   * Defining this method is what makes `supportsOrganizationDiscovery` true, so a host without
   * organizations must leave it out instead of adding a stub that throws or answers nothing.
   */
  protected getProviderOrganizationsForUser?(session: ProviderSession): Hook.ListAnswer<Hook.ProviderOrganization>
  protected getProviderProjectsForOrg?(session: ProviderSession, org?: string): Hook.ListAnswer<Hook.ProviderProject>

  /**
   * `resolveRepositoryInputs` calls this once per page, with the cursor of the page before and the
   * scope's project. A host that defines it also reports repository discovery as supported.
   */
  protected getProviderRepositoriesForOrg?(
    session: ProviderSession,
    org: string,
    options?: Hook.RepositoryListOptions,
  ): Hook.ListAnswer<ProviderRepositoryRecord>

  protected getProviderRepositoriesForUser?(
    session: ProviderSession,
    options?: Hook.RepositoryListOptions,
  ): Hook.ListAnswer<ProviderRepositoryRecord>

  /** Reads the user's pull requests for sweeps. Its cursor may have any form. */
  protected getProviderMyPullRequestsForUser?(
    session: ProviderSession,
    options: Hook.PullRequestListOptions,
  ): Hook.ListAnswer<PullRequest>

  protected getProviderPullRequestsForRepos?(
    session: ProviderSession,
    repos: RepositoriesInput,
    options: Hook.PullRequestListOptions,
  ): Hook.ListAnswer<PullRequest>

  protected getProviderIssuesForRepos?(
    session: ProviderSession,
    repos: RepositoriesInput,
    options: Hook.IssueListOptions,
  ): Promise<Hook.RepositoryIssuesPage | undefined>

  protected searchProviderPullRequests?(
    session: ProviderSession,
    text: string,
    repositories: RepositoryDescriptor[] | undefined,
    signal?: AbortSignal,
    options?: { include?: PullRequestState[] },
  ): Promise<PullRequest[] | undefined>

  protected searchProviderPullRequestsPage?(
    session: ProviderSession,
    query: Hook.PullRequestPageQuery,
    signal?: AbortSignal,
  ): Promise<Hook.PullRequestSearchPage | undefined>

  protected searchProviderIssuesPage?(
    session: ProviderSession,
    query: Hook.IssuePageQuery,
    signal?: AbortSignal,
  ): Promise<Hook.IssueSearchPage | undefined>

  protected countProviderIssues?(
    session: ProviderSession,
    scopes: Hook.SearchScope<IssueSearchCriteria>[],
    signal?: AbortSignal,
  ): Hook.BatchAnswer<Hook.SearchCount>

  protected countProviderPullRequests?(
    session: ProviderSession,
    scopes: Hook.SearchScope<PullRequestSearchCriteria>[],
    signal?: AbortSignal,
  ): Hook.BatchAnswer<Hook.SearchCount>

  protected getProviderIssuesBatch?(
    session: ProviderSession,
    coordinates: readonly Hook.ItemCoordinate[],
    signal?: AbortSignal,
  ): Hook.BatchAnswer<Issue>

  protected getProviderPullRequestsBatch?(
    session: ProviderSession,
    coordinates: readonly Hook.ItemCoordinate[],
    options: Hook.PullRequestBatchOptions,
    signal?: AbortSignal,
  ): Hook.BatchAnswer<PullRequest>

  /**
   * `resolvePullRequestNumbers` answers with items of this type, for a host that first finds
   * numbers by branch and then reads those pull requests together.
   */
  protected getProviderPullRequestsForBranches?(
    session: ProviderSession,
    coordinates: readonly Hook.BranchCoordinate[],
    options: Hook.BranchBatchOptions,
    signal?: AbortSignal,
  ): Hook.BatchAnswer<BranchPullRequests<PullRequest>>

  protected getProviderIssuesEtagFields?(
    session: ProviderSession,
    coordinates: readonly Hook.ItemCoordinate[],
    options: Hook.IssueEtagOptions,
    signal?: AbortSignal,
  ): Hook.BatchAnswer<IssueEtagFields>

  protected getProviderPullRequestsEtagFields?(
    session: ProviderSession,
    coordinates: readonly Hook.ItemCoordinate[],
    options: Hook.PullRequestEtagOptions,
    signal?: AbortSignal,
  ): Hook.BatchAnswer<PullRequestEtagFields>

  protected getProviderPullRequestCheckLogs?(
    session: ProviderSession,
    items: readonly Hook.CheckLogItem[],
    options: { tailLines?: number },
    signal?: AbortSignal,
  ): Hook.BatchAnswer<CheckLogAnswer>

  protected getProviderPullRequestActivity?(
    session: ProviderSession,
    items: readonly Hook.ActivityItem[],
    options: { limit?: number },
    signal?: AbortSignal,
  ): Hook.BatchAnswer<PullRequestActivityPage>

  /**
   * Tests for the method itself and calls nothing, so the answer needs no session and is the same
   * whether or not the integration is connected.
   */
  get supportsOrganizationDiscovery(): boolean {
    return this.getProviderOrganizationsForUser !== undefined
  }

  get supportsProjectDiscovery(): boolean {
    return this.getProviderProjectsForOrg !== undefined
  }

  /**
   * Concerns the repositories of an organization. `resolveRepositoryInputs` relies on it before it
   * lists any; the repositories of a user have a getter of their own.
   */
  get supportsRepositoryDiscovery(): boolean {
    return this.getProviderRepositoriesForOrg !== undefined
  }

  get supportsUserRepositoryDiscovery(): boolean {
    return this.getProviderRepositoriesForUser !== undefined
  }

  /**
   * Reads the pull requests of many commits. This is for a host without such a read: it looks up each commit, until a
   * failure shows that all others would fail, too.
   */
  protected async getProviderPullRequestsForCommits(
    session: ProviderSession,
    repository: Hook.RepositoryCoordinate,
    shas: readonly string[],
    _options: { mergeQueue?: boolean },
    signal?: AbortSignal,
  ): Hook.BatchAnswer<PullRequest> {
    // The gate remembers the first failure that concerns all lookups, so it must be made anew for
    // each batch. A shared one would go on refusing later batches with an old error.
    const gate = this.commitFanOutGate(signal)
    const descriptor = this.toCommitRepositoryDescriptor(repository)
    // Once the gate has tripped, the remaining commits are rejected with the same error and the
    // host isn't asked. Lookups that are already running still finish and keep their own outcome.
    const items = await mapSettledWithConcurrency(shas, providerConcurrency, (sha) =>
      gate(() => this.getProviderPullRequestForCommit(session, descriptor, sha, { deferFailure: true })),
    )
    // A cancellation ends the batch as a whole, whereas other failures stay with their commit.
    // Otherwise the caller would get a list of rejected items for work that was merely stopped.
    for (const item of items) if (item.status === 'rejected' && isCancellation(item.reason)) throw item.reason
    return items
  }

  /** The repositories of the open remotes that belong to this integration, each once. */
  protected async getOpenRepositories(): Promise<RepositoryDescriptor[]> {
    // Keyed by repository, so that two remotes of one repository, such as a fetch and a push
    // address, give one entry.
    const served = new Map<string, RepositoryDescriptor>()
    for (const remote of await this.ctx.repositories.getOpenRemotes()) {
      // While the first token of a host is being checked, no connection names that host yet.
      const { id, domain, repository } =
        (await this.authenticationService.resolveRemote(remote)) ??
        placeRemote(remote, [{ id: this.key, integrationId: this.id, domain: this.domain, primary: true }]) ??
        {}
      // A remote that neither step could place has no repository here and is skipped. The domain
      // is compared as well as the id, because a remote with this integration's id may still lie
      // on another host.
      if (repository && id === this.id && domainsMatch(id, domain, this.domain)) served.set(repository.key, repository)
    }
    return [...served.values()]
  }

  protected toCommitRepositoryDescriptor({ owner, repo, project }: Hook.RepositoryCoordinate): RepositoryDescriptor {
    // Owner 'acme' and repo 'site' give the key 'acme/site'. The project is carried along but
    // isn't part of the key.
    return { key: `${owner}/${repo}`, owner, name: repo, project }
  }

  protected commitFanOutGate(signal: AbortSignal | undefined): Hook.FanOutGate {
    return createFanOutGate(signal)
  }

  /**
   * Builds the two names under which failed lookups are held back: one for the whole repository,
   * one for a single commit. `#lookUpCommit` checks both before it asks the host.
   */
  protected getCommitLookupBackoffKeys(
    session: ProviderSession,
    { owner, project, name }: RepositoryDescriptor,
    sha: string,
  ) {
    // The fingerprint comes first, so a hold made under one session doesn't apply to a session
    // with another fingerprint. JSON keeps the parts apart, and a missing project becomes null:
    // ["f1","acme",null,"site"], then '@' and the sha for the commit.
    const repository = JSON.stringify([this.getSessionFingerprint(session), owner, project, name])
    return { repository, commit: `${repository}@${sha}` }
  }

  /** Completes coordinates, for a host that must first find out where a repository lies. */
  protected async resolveRepositoryCoordinates<Coordinate extends Hook.RepositoryCoordinate>(
    _session: ProviderSession,
    coordinates: readonly Coordinate[],
    _signal?: AbortSignal,
  ): Promise<Hook.ResolvedCoordinates<Coordinate>> {
    // By default the coordinates count as complete. The copy is a new array, so a caller that
    // changes the list leaves the given one alone, though the items are shared.
    return { coordinates: [...coordinates] }
  }

  /**
   * Brings both forms of a scope down to a list of repositories. A given list is passed through;
   * an organization is listed page by page, and fails as a whole if that list can't be completed.
   */
  protected async resolveRepositoryInputs(
    session: ProviderSession,
    scope: Hook.RepositoryScope,
  ): Promise<{ repos: RepositoriesInput }> {
    if (Array.isArray(scope)) return { repos: scope }
    const readPage = async (cursor?: string): Promise<PagedResult<ProviderRepositoryRecord> | undefined> =>
      this.getProviderRepositoriesForOrg?.(session, scope.org, { project: scope.project, cursor })
    // The optional call in `readPage` would give undefined for a missing hook. This check turns
    // that into an error that says what the host can't do.
    if (!this.supportsRepositoryDiscovery)
      throw new ProviderReadUnsupportedError(this.name, 'its repositories cannot be listed')
    const { values, truncated } = await drainPages(readPage, repositoryPageBudget)
    // A search over part of the repositories would look complete while it leaves out items, so a
    // cut list is refused.
    if (truncated) throw new Error(`The repositories of '${scope.org}' could not all be listed`)
    // Keeps the four fields that identify a repository and drops the rest of the record.
    return { repos: values.map(({ id, namespace, name, project }) => ({ id, namespace, name, project })) }
  }

  /**
   * The current user, for filters by the user's own items. A successful read is kept for as long as the integration
   * exists.
   */
  getFilterAccount(api: ProvidersApi, session: ProviderSession, baseUrl?: string, instance?: string) {
    // A missing base URL or instance counts as an empty one: fingerprint 'f1' with neither gives
    // 'f1::'. Another session fingerprint gives another key, so one user's account isn't answered
    // for another session.
    const key = `${this.getSessionFingerprint(session)}:${baseUrl ?? ''}:${instance ?? ''}`
    let account = this.#filterAccounts.get(key)
    if (!account) {
      const token = toTokenWithInfo(this.id, session)
      // For Azure, any session type other than 'oauth' counts as a personal access token. For
      // other hosts the flag stays undefined.
      const isPAT = isAzureIntegration(this.id) ? session.type !== 'oauth' : undefined
      account = instance
        ? api.getCurrentUserForInstance(token, instance, { baseUrl, isPAT })
        : api.getCurrentUser(token, { baseUrl })
      // Stored before it settles, or a second caller would start a read of its own. An answer of
      // undefined is a success here and is kept, too.
      this.#filterAccounts.set(key, account)
      // A failed read is removed, so the next call tries again. The callers of this one still get
      // the rejection, because they hold the original promise.
      account.catch(() => this.#filterAccounts.delete(key))
    }
    return account
  }
}
