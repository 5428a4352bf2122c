/*
 * Turns the read hooks of a git host into settled results. Most public methods pick a runner:
 * `readSettled` for plain reads, `#readList` for lists whose metadata can carry scoped refusals,
 * `#readBatch` for answers per item, and `#readEtagFields` for change checks. A batch runs in a
 * fixed order: resolve the coordinates, call the hook, reject empty answers that prove nothing,
 * settle refusals, then settle the credential. Slots are matched by index all the way, so no step
 * may drop or reorder items. An optional hook that the host doesn't implement gives undefined
 * instead of an error.
 */
import { isUncommittedRevision } from '#common/git/revisions.ts'
import { toIssueShape } from '#common/providers/models/issue-mappers.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { ProviderReadFailure, ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import type { SettledItem, SettledResult } from '#common/providers/reads/settled-result.ts'
import type {
  IssueSearchCriteria,
  PullRequestSearchCriteria,
  RepositoriesInput,
} from '#common/providers/search-criteria.ts'
import { getLogScope } from '#backend/foundation/logging/log-scope.ts'
import {
  AuthenticationError,
  AuthenticationErrorReason,
  RepositoryPlacementError,
} from '#backend/providers/clients/core/errors.ts'
import type { BranchPullRequests } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { toTokenWithInfo } from '#backend/providers/clients/core/token.ts'
import type { PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import type { ProviderSession } from '../frame/session.ts'
import { GitHostHooks } from './git-host-hooks.ts'
import type * as Hook from './hook-types.ts'

type Targets<Coordinate> = readonly Coordinate[]
/**
 * Failure has two levels: the outer result tells whether the read as a whole worked, and each
 * inner item whether its own target did. The value is undefined when the host can't do the read.
 */
type BatchResult<Value> = Promise<SettledResult<SettledItem<Value>[] | undefined>>

/**
 * What `#readBatch` and `#readEtagFields` need to run one batch. The answer at index i belongs to
 * the coordinate at index i, so `resolve` must keep the order of the request and `read` must
 * answer in it.
 */
interface BatchRead<Coordinate extends Hook.RepositoryCoordinate, Value> {
  name: string
  connectionId: string | undefined
  resolve(session: ProviderSession): Promise<Hook.ResolvedCoordinates<Coordinate>>
  /**
   * Gives plain undefined when an optional hook is absent, and a promise of undefined when the
   * hook itself declines. The runners await both, so the two cases end the same way.
   */
  read(session: ProviderSession, coordinates: Coordinate[]): Hook.BatchAnswer<Value> | undefined
  /** Whether an item is empty; by default, when it has no value. */
  isEmpty?(value: Value | undefined): boolean
}

/** Reads of a git host that never throw. Each finds its session, calls one hook, and counts the outcome. */
export abstract class GitHostReads extends GitHostHooks {
  async resolveRepositoryScopes(
    scope: Hook.RepositoryScope,
    connectionId?: string,
  ): Promise<SettledResult<{ repos: RepositoriesInput }>> {
    // A list of repositories is already the answer, so no session is needed for it. Only an
    // organization has to be resolved through the host.
    if (Array.isArray(scope)) return { value: { repos: scope } }
    // Goes under the request name that `getMyIssuesForReposResult` also uses, because resolving
    // the scope is the first half of that read.
    return this.withReadSession('getIssuesForRepos', connectionId, (session) =>
      this.resolveRepositoryInputs(session, scope),
    )
  }

  /**
   * Doesn't go through `#readList`, because a list that was read successfully may still have to
   * count as a failure. The exception count is therefore reset by hand, and only when no failure
   * refuses the whole host.
   */
  getOrganizationsForUserResult(connectionId?: string) {
    const name = 'getOrganizationsForUser'
    return this.withReadSession(name, connectionId, async (session) => {
      const organizations = await this.getProviderOrganizationsForUser?.(session)
      await this.confirmScopedAuthFailures(session, organizations?.metadata)
      // The list that was read is still shown, but a refusal of the whole host counts against the connection.
      const refusal = organizations?.metadata?.failures?.find((failure) => this.#refusesWholeHost(failure))
      if (refusal) {
        // Only a 403 means that the credential is known but lacks access. A 401, or a refusal
        // without a status, becomes `invalidOrExpired`.
        const reason = refusal.refusal?.status === 403 ? 'noAccess' : 'invalidOrExpired'
        const error = new AuthenticationError(
          toTokenWithInfo(this.id, session),
          AuthenticationErrorReason[reason],
          new Error(refusal.message),
        )
        // The error is handed over and not thrown, so the organizations are still returned below.
        this.handleProviderException(name, error, { scope: getLogScope(), connectionId })
      } else this.resetRequestExceptionCount(name, connectionId)
      return organizations
    })
  }

  async getProjectsForOrgResult(org?: string, connectionId?: string) {
    // Answers a bare undefined before any session is looked up. Callers must tell this from a
    // settled result whose value is undefined.
    if (!this.supportsProjectDiscovery) return undefined
    return this.#readList('getProjectsForOrg', connectionId, (session) =>
      this.getProviderProjectsForOrg?.(session, org),
    )
  }

  getRepositoriesForOrgResult(
    org: string,
    { connectionId, ...options }: Hook.RepositoryListOptions & { connectionId?: string } = {},
  ) {
    // `connectionId` has been split off above, so the hook receives only the list options.
    return this.#readList('getRepositoriesForOrg', connectionId, (session) =>
      this.getProviderRepositoriesForOrg?.(session, org, options),
    )
  }

  async getRepositoriesForUserResult({
    connectionId,
    ...options
  }: Hook.RepositoryListOptions & { connectionId?: string } = {}) {
    if (!this.supportsUserRepositoryDiscovery) return undefined
    return this.#readList('getRepositoriesForUser', connectionId, (session) =>
      this.getProviderRepositoriesForUser?.(session, options),
    )
  }

  getMyPullRequestsForUserResult(options: Hook.PullRequestListOptions, connectionId?: string) {
    return this.#readList('getMyPullRequestsForUser', connectionId, (session) =>
      this.getProviderMyPullRequestsForUser?.(session, options),
    )
  }

  getPullRequestsForReposResult(repos: RepositoriesInput, options: Hook.PullRequestListOptions, connectionId?: string) {
    return this.#readList('getPullRequestsForRepos', connectionId, (session) =>
      this.getProviderPullRequestsForRepos?.(session, repos, options),
    )
  }

  getMyIssuesForReposResult(scope: Hook.RepositoryScope, options: Hook.IssueListOptions, connectionId?: string) {
    // The scope is resolved inside the read, with the same session, so a failure to resolve it
    // fails this read. When the hook is absent, the optional call skips its arguments too, and
    // nothing is resolved.
    return this.#readList('getIssuesForRepos', connectionId, async (session) =>
      this.getProviderIssuesForRepos?.(session, (await this.resolveRepositoryInputs(session, scope)).repos, options),
    )
  }

  async getMyIssuesForReposAsShapesResult(
    scope: Hook.RepositoryScope,
    options: Hook.IssueListOptions,
    connectionId?: string,
  ): Promise<SettledResult<PagedResult<Issue> | undefined>> {
    const result = await this.getMyIssuesForReposResult(scope, options, connectionId)
    if (!result || result.error) return result
    if (!result.value) return { ...result, value: undefined }
    // `viewers` is taken out of the page because it is matched by position, and the positions
    // shift once issues are dropped below.
    const { values, viewers, ...page } = result.value
    // An issue without a shape is dropped by the empty array. The index is still that of the
    // original page: if the second of three issues is dropped, the third is still mapped with
    // `viewers[2]`.
    const issues = values.flatMap(
      (issue, index) => toIssueShape(issue, this, { projection: 'repos', viewer: viewers?.[index] }) ?? [],
    )
    return { ...result, value: { ...page, values: issues } }
  }

  searchPullRequestsPageResult(query: Hook.PullRequestPageQuery, signal?: AbortSignal, connectionId?: string) {
    return this.#readList('searchPullRequestsPage', connectionId, (session) =>
      this.searchProviderPullRequestsPage?.(session, query, signal),
    )
  }

  searchIssuesPageResult(query: Hook.IssuePageQuery, signal?: AbortSignal, connectionId?: string) {
    return this.readSettled('searchIssuesPage', { connectionId }, (session) =>
      this.searchProviderIssuesPage?.(session, query, signal),
    )
  }

  countIssuesResult(scopes: Hook.SearchScope<IssueSearchCriteria>[], signal?: AbortSignal, connectionId?: string) {
    return this.readSettled('countIssues', { connectionId }, (session) =>
      this.countProviderIssues?.(session, scopes, signal),
    )
  }

  countPullRequestsResult(
    scopes: Hook.SearchScope<PullRequestSearchCriteria>[],
    signal?: AbortSignal,
    connectionId?: string,
  ) {
    return this.readSettled('countPullRequests', { connectionId }, (session) =>
      this.countProviderPullRequests?.(session, scopes, signal),
    )
  }

  getIssuesBatchResult(items: Targets<Hook.ItemCoordinate>, signal?: AbortSignal, connectionId?: string) {
    return this.#readBatch({
      name: 'getIssuesBatch',
      connectionId,
      // The hook gets the resolved coordinates and not `items`, since a repository may have to be
      // read at another place than the one that was asked for.
      resolve: (session) => this.resolveRepositoryCoordinates(session, items, signal),
      read: (session, coordinates) => this.getProviderIssuesBatch?.(session, coordinates, signal),
    })
  }

  getPullRequestsBatchResult(
    items: Targets<Hook.ItemCoordinate>,
    options: Hook.PullRequestBatchOptions,
    signal?: AbortSignal,
    connectionId?: string,
  ) {
    return this.#readBatch({
      name: 'getPullRequestsBatch',
      connectionId,
      resolve: (session) => this.resolveRepositoryCoordinates(session, items, signal),
      read: (session, coordinates) => this.getProviderPullRequestsBatch?.(session, coordinates, options, signal),
    })
  }

  getPullRequestsForBranchesResult(
    items: Targets<Hook.BranchCoordinate>,
    options: Hook.BranchBatchOptions,
    signal?: AbortSignal,
    connectionId?: string,
  ) {
    return this.#readBatch<Hook.BranchCoordinate, BranchPullRequests<PullRequest>>({
      name: 'getPullRequestsForBranches',
      connectionId,
      resolve: (session) => this.resolveRepositoryCoordinates(session, items, signal),
      read: (session, coordinates) => this.getProviderPullRequestsForBranches?.(session, coordinates, options, signal),
      // The default test would miss an answer that is present but lists nothing. A truncated
      // answer doesn't count as empty, because pull requests may have been left out: with no pull
      // requests and `truncated` true the item is kept, with `truncated` false it is rejected if
      // the repository's place is unsettled.
      isEmpty: (branch) => !branch?.pullRequests.length && !branch?.truncated,
    })
  }

  /**
   * Reads the pull requests of commits, and answers one item per sha. The revision of uncommitted work is never sent,
   * and has no pull request.
   */
  async getPullRequestsForCommitsResult(
    repository: Hook.RepositoryCoordinate,
    shas: readonly string[],
    options: { mergeQueue?: boolean },
    signal?: AbortSignal,
    connectionId?: string,
  ): BatchResult<PullRequest> {
    const selected = shas.filter((sha) => !isUncommittedRevision(sha))
    const result = await this.#readBatch({
      name: 'getPullRequestsForCommits',
      connectionId,
      // The repository is resolved once and then repeated for each sha that is sent, so that
      // coordinates and flags line up with the answers. For three shas of which one is
      // uncommitted, both arrays have two entries.
      resolve: async (session) => {
        const {
          coordinates: [placed = repository],
          unsettled,
        } = await this.resolveRepositoryCoordinates(session, [repository], signal)
        return { coordinates: selected.map(() => placed), unsettled: selected.map(() => unsettled?.[0] === true) }
      },
      // All coordinates are equal, so the first one is enough. When every sha is uncommitted there
      // is none, and the default keeps the given repository while the hook is called with an empty
      // list.
      read: (session, [placed = repository]) =>
        this.getProviderPullRequestsForCommits(session, placed, selected, options, signal),
    })
    if (!result?.value) return result
    // The iterator advances only for shas that were sent, which puts the answers back in their
    // places. For a commit, an uncommitted revision and another commit, the answers A and B become
    // A, absent, B. If there are fewer answers than shas, the rest are absent as well.
    const items = result.value.values()
    const absent = { status: 'fulfilled', value: undefined } as const
    return {
      ...result,
      value: shas.map((sha) => (isUncommittedRevision(sha) ? absent : (items.next().value ?? absent))),
    }
  }

  getPullRequestCheckLogsResult(
    items: Targets<Hook.CheckLogItem>,
    options: { tailLines?: number },
    signal?: AbortSignal,
    connectionId?: string,
  ) {
    return this.#readBatch({
      name: 'getPullRequestCheckLogs',
      connectionId,
      // Nothing is looked up here, and the hook reads `items` directly. The coordinates serve only
      // to settle refusals, and without `unsettled` flags an empty answer stays as it is.
      resolve: async () => ({ coordinates: [...items] }),
      read: (session) => this.getProviderPullRequestCheckLogs?.(session, items, options, signal),
    })
  }

  getPullRequestActivityResult(
    items: Targets<Hook.ActivityItem>,
    options: { limit?: number },
    signal?: AbortSignal,
    connectionId?: string,
  ) {
    return this.#readBatch({
      name: 'getPullRequestActivity',
      connectionId,
      resolve: async () => ({ coordinates: [...items] }),
      read: (session) => this.getProviderPullRequestActivity?.(session, items, options, signal),
    })
  }

  getIssuesEtagFieldsResult(
    items: Targets<Hook.ItemCoordinate>,
    options: Hook.IssueEtagOptions,
    signal?: AbortSignal,
    connectionId?: string,
  ) {
    return this.#readEtagFields({
      name: 'getIssuesEtagFields',
      connectionId,
      resolve: (session) => this.resolveRepositoryCoordinates(session, items, signal),
      read: (session, coordinates) => this.getProviderIssuesEtagFields?.(session, coordinates, options, signal),
    })
  }

  getPullRequestsEtagFieldsResult(
    items: Targets<Hook.ItemCoordinate>,
    options: Hook.PullRequestEtagOptions,
    signal?: AbortSignal,
    connectionId?: string,
  ) {
    return this.#readEtagFields({
      name: 'getPullRequestsEtagFields',
      connectionId,
      resolve: (session) => this.resolveRepositoryCoordinates(session, items, signal),
      read: (session, coordinates) => this.getProviderPullRequestsEtagFields?.(session, coordinates, options, signal),
    })
  }

  /** Why a repository refused a read. Throws the failure again when the credential itself was refused. */
  async settleRepositoryRefusal(
    { connectionId, owner, name, project }: Hook.RepositoryReference,
    reason: unknown,
  ): Promise<ProviderReadFailure | undefined> {
    const session = await this.resolveReadSessionOrThrow(connectionId)
    if (!session) return undefined
    const { coordinates } = await this.resolveRepositoryCoordinates(session, [{ owner, repo: name, project }])
    // The one failure is wrapped as a batch of one, so that it is judged by the same step as the
    // refusals in a batch read.
    const [item] = await this.settleBatchRefusals(session, coordinates, [{ status: 'rejected', reason }])
    return item?.status === 'rejected' ? item.failure : undefined
  }

  /**
   * True for an authentication failure that names this provider and nothing narrower. A scope that
   * also has a `projectId` is refused only in that part, and a failure without a scope isn't taken
   * as one of the whole host.
   */
  #refusesWholeHost({ kind, scope }: ProviderReadFailure): boolean {
    return (
      kind === 'authentication' &&
      scope?.providerId === this.id &&
      (scope.resourceId ?? scope.projectId ?? scope.repositoryId) === undefined
    )
  }

  #readList<List extends { metadata?: ProviderReadMetadata }>(
    name: string,
    connectionId: string | undefined,
    read: (session: ProviderSession) => Promise<List | undefined> | undefined,
  ) {
    return this.readSettled(name, { connectionId }, async (session) => {
      const list = await read(session)
      // Runs before the list is returned, so if this throws, the read fails and the list is not
      // delivered.
      await this.confirmScopedAuthFailures(session, list?.metadata)
      return list
    })
  }

  #readBatch<Coordinate extends Hook.RepositoryCoordinate, Value>(
    batch: BatchRead<Coordinate, Value>,
  ): BatchResult<Value> {
    const { name, connectionId } = batch
    // Kept outside the callback so that the error handler can still see the items if a step after
    // the hook throws.
    let answer: SettledItem<Value>[] | undefined
    return this.withReadSession(
      name,
      connectionId,
      async (session) => {
        const resolved = await batch.resolve(session)
        answer = await batch.read(session, resolved.coordinates)
        // A host that can't do this read hasn't failed, so the count is reset as after a success.
        if (!answer) {
          this.resetRequestExceptionCount(name, connectionId)
          return undefined
        }
        const items = await this.#settleResolvedSlots(session, resolved, answer, batch)
        // An empty batch proves nothing about the credential, so it doesn't reset the count.
        this.settleBatchCredential(name, items, { scope: getLogScope(), connectionId, reset: items.length > 0 })
        this.reportDeferredRequestFailures(items, false, connectionId)
        return items
      },
      (error) => {
        const isCounted = this.handleProviderException(name, error, { scope: getLogScope(), connectionId })
        // If the error came before the hook answered, one rejected item stands for the whole
        // batch. The flag is true only when the exception was not counted.
        this.reportDeferredRequestFailures(answer ?? [{ status: 'rejected', reason: error }], !isCounted, connectionId)
      },
    )
  }

  /**
   * Checks items for changes. Failures aren't reported, because whatever the check can't tell is read completely
   * afterwards.
   */
  #readEtagFields<Coordinate extends Hook.RepositoryCoordinate, Value>(
    batch: BatchRead<Coordinate, Value>,
  ): BatchResult<Value> {
    const { name, connectionId } = batch
    return this.withReadSession(
      name,
      connectionId,
      async (session) => {
        const resolved = await batch.resolve(session)
        const answer = await batch.read(session, resolved.coordinates)
        if (!answer) return undefined
        const items = await this.#settleResolvedSlots(session, resolved, answer, batch, { keepOtherFailures: true })
        // Stricter than in `#readBatch`: at least one item must have been read. One fulfilled item
        // among rejected ones resets the count, while a batch of rejections doesn't.
        const reset = items.some(({ status }) => status === 'fulfilled')
        this.settleBatchCredential(name, items, { scope: getLogScope(), connectionId, reset })
        return items
      },
      (error) => this.handleEtagCheckException(name, error, { scope: getLogScope(), connectionId }),
    )
  }

  /**
   * Rejects empty answers that prove nothing, then settles the refusals of all slots. With
   * `unsettled` as false, true and two items without a value, the first stays an empty answer and
   * the second becomes a `RepositoryPlacementError`.
   */
  #settleResolvedSlots<Coordinate extends Hook.RepositoryCoordinate, Value>(
    session: ProviderSession,
    { coordinates, unsettled }: Hook.ResolvedCoordinates<Coordinate>,
    answer: SettledItem<Value>[],
    batch: BatchRead<Coordinate, Value>,
    options?: { keepOtherFailures: boolean },
  ): Promise<SettledItem<Value>[]> {
    const items = answer.map((item, index): SettledItem<Value> => {
      const coordinate = coordinates[index]
      // A rejected item is never empty, so it keeps its own reason.
      const isEmpty = item.status === 'fulfilled' && (batch.isEmpty?.(item.value) ?? item.value === undefined)
      return isEmpty && coordinate && unsettled?.[index]
        ? { status: 'rejected', reason: new RepositoryPlacementError(this.name, coordinate) }
        : item
    })
    // Comes after the mapping so that placement errors are settled together with the refusals from
    // the host.
    return this.settleBatchRefusals(session, coordinates, items, options)
  }
}
