/*
 * Joins the parts that read from git hosts and trackers into one service object. A call passes
 * through one shared cache, or through a snapshot or list built on it, to a single backend that
 * asks the hosts. What the answers reveal goes out again as warnings to listeners, as entries in
 * the read health, and as events that make pages reload. Writes, refreshes and connection changes
 * come in through the reset and drop methods, which clear the same shared state in different
 * depths. The parts refer to each other, so the order in which they are created matters, and some
 * links are closures that may run only after the setup.
 */
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { debounce } from '#backend/foundation/events/debounce.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type {
  IssueSearchPage,
  PullRequestPage,
  PullRequestSearchPage,
  SearchOutcome,
} from '#common/providers/read-answers.ts'
import type { AllVisibleToken } from '#common/providers/read-health.ts'
import type * as Request from '#common/providers/read-requests.ts'
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { VisibilityMatcher } from '#common/providers/visibility/visibility-matcher.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import { createAuthSuppression, type AuthSuppression, type AuthTarget } from '../backend/auth-suppression.ts'
import type { BranchLookupRequest } from '../backend/branch-lookups.ts'
import { createIssueCarryForward } from '../backend/carry-forward.ts'
import { createIntegrationLeases } from '../backend/leases.ts'
import { createProviderBackend, type ProviderBackend } from '../backend/provider-backend.ts'
import type { RequestQuota } from '../backend/quota.ts'
import type { RequestCounter } from '../cadence/pacing.ts'
import { createRateLimitMemory } from '../backend/rate-limits.ts'
import { listTargets } from '../backend/read-targets.ts'
import type { RepoConnectionsCache } from '../backend/repo-connections.ts'
import { emptyRowPage, nameRows } from '../backend/row-pages.ts'
import { createReadTiming } from '../backend/timing.ts'
import type { CredentialScopedStore } from '../records/credential-store.ts'
import { issueSearchCapabilities, pullRequestSearchCapabilities } from '../search/criteria.ts'
import { createAllVisibleTokens } from './all-visible-tokens.ts'
import { createCancellationRegistry } from './cancellations.ts'
import { createClosedSnapshot } from './closed-snapshot.ts'
import { createIssuePageReads, issuePagePrefix } from './issue-page-reads.ts'
import { createListingReads } from './listing-reads.ts'
import { createOpenSnapshot } from './open-snapshot.ts'
import { createPointReads, enterpriseHostKey } from './point-reads.ts'
import { createReadCache, lifetimes } from './read-cache.ts'
import { createTodoReadHealth } from './read-health.ts'
import { refreshProviders } from './refresh.ts'
import { createRepositoryListCache } from './repository-list-cache.ts'
import { createResolutionWarnings } from './resolution-warnings.ts'

export interface ProviderReadsOptions {
  manager: IntegrationService
  /**
   * A refresh passes `force`; otherwise the plain call supplies the targets for the list reads.
   */
  listProviders: (options?: { force?: boolean }) => Promise<ProviderSummary[]>
  /** A number that changes with the signed-in account and with its token. */
  tenure: () => number
  store: CredentialScopedStore
  quota: RequestQuota
  counter: RequestCounter
  repoConnections: RepoConnectionsCache
  visibilityMatcher: () => Promise<VisibilityMatcher>
  /** Drops the cached links for these providers, or for all. */
  invalidateAutolinks: (providerIds?: readonly ProviderId[]) => void
  events: BackendEventEmitter
  log: ScopedLogger
}

/**
 * Describes what to forget. Without `ownIdentity`, connections have changed: those of `providerIds`, or with the
 * account all of them.
 */
export interface ReadReset {
  /** Set when account and connections are the same, and everything only has to be read again. */
  ownIdentity?: boolean
  /**
   * An empty list differs from leaving it out: it still counts as the same account, and no stored
   * item is forgotten.
   */
  providerIds?: readonly ProviderId[]
  /**
   * Takes precedence over `providerIds` when suppressed sign-ins are forgotten. With `ownIdentity`
   * it is not looked at, because all suppression is released then.
   */
  authTargets?: readonly AuthTarget[]
  /** Set when no request is running that could pass the drop token to a page. */
  internal?: boolean
  /**
   * Affects only the announcement: the drop of the all-visible pages is then sent as an event, as
   * with `ownIdentity` and `internal`.
   */
  connectionMoved?: boolean
}

/**
 * `kind` names the read that saw the warnings: `issues`, `pull-requests`, `point-lookups` or
 * `repo-resolution`. For `pull-requests` and `repo-resolution` there is no `providerId`, because
 * those warnings are not reported for one provider.
 */
type WarningsListener = (kind: string, providerId: ProviderId | undefined, warnings: ProviderWarning[]) => void

/**
 * Keys are built with this prefix and dropped by it, so both places must use the same one.
 */
const allVisiblePrefix = 'all-visible:'
/**
 * How long changes are gathered before they are announced. At each announcement, pages reload what belongs to all
 * tasks, and overnight hundreds of items change.
 */
const changesToldAfterMs = 500
/**
 * Upper limit for the gathering. If an item changed every 400 ms, the wait of 500 ms would start
 * again each time and nothing would be announced; with this limit it happens after 5 seconds at
 * the latest.
 */
const changesToldAtLeastMs = 5000

const describeSearch = (count: number, { refused, omissionTotalCount: matched }: SearchOutcome) => ({
  count,
  refused: refused ?? false,
  matched,
})

/**
 * The provider service: everything that pages, tasks and tools read from git hosts and trackers, cached and kept
 * consistent.
 */
export function createProviderReads({
  manager,
  listProviders,
  tenure,
  store,
  quota,
  counter,
  repoConnections,
  invalidateAutolinks,
  visibilityMatcher,
  events,
  log,
}: ProviderReadsOptions) {
  // Shared by the parts below, so one `invalidateAll` reaches the answers of them all. Because it
  // is given `tenure`, a read that is overtaken by a change of account fails and doesn't return
  // the other account's data.
  const cache = createReadCache(tenure)
  const timing = createReadTiming(log)
  const rateLimit = createRateLimitMemory(quota)
  // `health` is declared only in the next statement, which itself needs `signIns` from here. That
  // works because the callback runs later; calling it during creation would throw. The written
  // type keeps TypeScript from inferring the two from each other.
  const authSuppression: AuthSuppression = createAuthSuppression(() => health.publish())
  const health = createTodoReadHealth({
    signIns: authSuppression.signIns,
    announce: (state) => void events.emit('todo-read-health-changed', state),
  })
  const issueCarryForward = createIssueCarryForward({ log })
  const cancellations = createCancellationRegistry()
  const allVisible = createAllVisibleTokens(
    (dropToken) => void events.emit('all-visible-issues-changed', { dropToken }),
  )
  // As this is a set, a listener that is added twice is called once, and the first unsubscribe
  // removes it.
  const warningListeners = new Set<WarningsListener>()
  const observeWarnings: WarningsListener = (...observed) => {
    for (const listener of warningListeners) listener(...observed)
  }
  const resolutionWarnings = createResolutionWarnings((warnings) =>
    observeWarnings('repo-resolution', undefined, warnings),
  )

  // The backend and the parts need each other. `listings`, `open` and `repoLists` are created
  // further down, so they are reached through functions that look them up when called. Passing
  // `listings.listOrgs` directly would fail here.
  const backend: ProviderBackend = createProviderBackend({
    leases: createIntegrationLeases({ manager, tenure }),
    getProviders: listProviders,
    authSuppression,
    rateLimit,
    quota,
    timing,
    counter,
    log,
    issueCarryForward,
    visibilityMatcher,
    listOrvaneRepoConnections: repoConnections.list,
    listOrgsOf: (providerId) => listings.listOrgs({ providerId }),
    listReviewRepos: () => listings.listBitbucketWorkspaceReviewRepos(),
    onTrackedPullRequests: (update) => open.mergeTrackedPullRequests(update),
    // The list is forgotten before it is announced, so that a page reloading on the event doesn't
    // get the answer without the late repositories.
    onLateRepositories(list) {
      repoLists[list].forget()
      repoLists[list].announce()
    },
  })
  const parts = {
    backend,
    cache,
    store,
    events,
    timing,
    log,
    health,
    // Asks for the providers at each call, so that connections made later are included. The
    // predicate lets every provider through.
    listTargets: async () => listTargets(await listProviders(), () => true),
  }
  const listings = createListingReads(parts)
  const issuePages = createIssuePageReads({
    ...parts,
    onWarnings: (providerId, warnings) => observeWarnings('issues', providerId, warnings),
  })
  // Must be created before `open`, which takes `closed.outdate` as a value and not through a
  // function.
  const closed = createClosedSnapshot(parts)
  const open = createOpenSnapshot({
    ...parts,
    onLostRow: closed.outdate,
    onAccepted: (snapshot) =>
      health.recordPullRequests(
        snapshot.targets.map(({ providerId }) => providerId),
        snapshot,
        snapshot.carriedPullRequests,
      ),
    onWarnings: (warnings) => observeWarnings('pull-requests', undefined, warnings),
  })
  // Point reads call `onChanged` for each item whose content differs from its earlier copy. The
  // debounce turns a burst, such as 100 items within a second, into one event.
  const points = createPointReads({
    ...parts,
    onChanged: debounce(() => void events.emit('provider-correlations-changed', {}), changesToldAfterMs, {
      maxWait: changesToldAtLeastMs,
    }),
    // Called for each fresh answer that failed, and once more at the first success after a
    // failure, so that listeners can take the warning back.
    onWarnings: (providerId, warnings) => observeWarnings('point-lookups', providerId, warnings),
  })
  const repoLists = {
    issues: createRepositoryListCache(cache, {
      key: 'repo-issues',
      read: backend.listRepoIssues,
      // Each row is reduced to its URL and time of update. A new, removed or updated issue
      // therefore changes the lines, while a difference that leaves `updatedAt` alone doesn't.
      rowLines: ({ issues }) => issues.map(({ issue }) => `${issue.url} ${issue.updatedAt}`),
      announce: () => void events.emit('repo-issues-changed', {}),
    }),
    pullRequests: createRepositoryListCache(cache, {
      key: 'repo-pull-requests',
      read: backend.listRepoPullRequests,
      rowLines: ({ pullRequests }) =>
        pullRequests.map(({ pullRequest }) => `${pullRequest.url} ${pullRequest.updatedAt}`),
      announce: () => void events.emit('repo-pull-requests-changed', {}),
    }),
  }

  // Returns the new token, so that a caller who doesn't announce the drop can pass it on itself.
  function dropAllVisible(announces: boolean): AllVisibleToken {
    cache.invalidatePrefix(allVisiblePrefix)
    return allVisible.drop({ announces })
  }

  // Works in three depths. With `ownIdentity` everything is read again, but stored items, health
  // and rate limits stay. With `providerIds` what is known of those providers is forgotten too.
  // With neither, the account has changed and nothing of the earlier one may remain.
  function resetReads({
    ownIdentity,
    providerIds,
    authTargets,
    internal,
    connectionMoved,
  }: ReadReset): AllVisibleToken {
    // `{ providerIds: ['github'] }` gives true, and `{}` gives false.
    const isSameAccount = ownIdentity === true || providerIds !== undefined
    const token = dropAllVisible(Boolean(ownIdentity || internal || connectionMoved))
    invalidateAutolinks(providerIds)
    // Empties the cache even when one provider has changed, because some keys, such as those of
    // the all-visible pages, name no provider and could not be picked out.
    cache.invalidateAll()
    repoConnections.invalidate()
    open.reset({ isSameAccount })
    // The closed list is kept only when the connections are the same. Otherwise it could show rows
    // that the changed connection no longer reaches.
    closed.reset({ keepsList: ownIdentity === true })
    for (const list of Object.values(repoLists)) list.resetSignature()
    if (ownIdentity) {
      for (const list of Object.values(repoLists)) list.drop()
      authSuppression.release()
      issueCarryForward.invalidatePendingWrites()
      return token
    }
    backend.invalidateReadConnection()
    open.warnings.retireReads(providerIds)
    // Without targets, `['github']` becomes `[{ providerId: 'github' }]`. If both are missing,
    // `undefined` is passed.
    authSuppression.forget(authTargets ?? providerIds?.map((providerId) => ({ providerId })))
    health.forget(providerIds)
    if (providerIds) {
      open.expire(providerIds)
      for (const id of providerIds) issueCarryForward.clearProvider(id)
      // Relies on the form of the point read keys, where the provider is the second part:
      // `issue:github:default:…` gives `github`, and `pr:github:…` does too.
      points.items.forget(({ key }) => providerIds.includes(key.split(':')[1] as ProviderId))
    } else {
      // Rate limits and resolution warnings are cleared only here, so they outlast a change of
      // single connections.
      issueCarryForward.clear()
      points.items.unload()
      rateLimit.clear()
      resolutionWarnings.clear()
    }
    return token
  }

  /** Runs a search that can be cancelled. `none` is the answer to a cancelled one. */
  const search = <
    Options extends Request.SearchOptions<unknown>,
    Answer extends IssueSearchPage | PullRequestSearchPage,
  >(
    label: string,
    { readId, ...options }: Options & { readId?: string },
    read: (options: Omit<Options, 'readId'> & { signal?: AbortSignal }) => Promise<Answer>,
    none: Answer,
    countRows: (answer: Answer) => number,
  ) => {
    // The default is only for the timing entry; the read gets `page` as the caller gave it.
    // `cache.current` stores nothing, but repeats a stale answer, up to three attempts, and each
    // attempt gets the same signal.
    const { page = 1, request } = options
    return timing.timed(
      label,
      { page, providerId: request.providerId, repoCount: request.repos?.length ?? 0 },
      () =>
        cancellations.run<Answer>(readId, (signal) => cache.current('search', () => read({ ...options, signal })), {
          ...none,
          cancelled: true as const,
        }),
      (answer) => (answer.cancelled ? { outcome: 'cancelled' } : describeSearch(countRows(answer), answer)),
    )
  }

  // Many methods are handed on as bare references, so the parts must not depend on `this`.
  return {
    ...listings,
    ...points.reads,
    listProviders,
    /** Finds pull requests by their branches. Never cached. */
    lookUpBranchPullRequests: (request: BranchLookupRequest) =>
      cache.current('branch lookup', () => backend.lookUpBranchPullRequests(request)),
    listAllIssues: issuePages.listAllIssues,
    listAllPullRequestsComplete: open.read,
    listAllClosedPullRequestsComplete: closed.read,
    peekCompletePullRequests: open.peek,
    peekClosedPullRequestsComplete: closed.peek,
    getPullRequestCheckLogs: backend.getPullRequestCheckLogs,
    getPullRequestActivity: backend.getPullRequestActivity,
    listTrackerResources: backend.listTrackerResources,
    listRepoIssues: repoLists.issues.list,
    listRepoPullRequests: repoLists.pullRequests.list,
    issueSearchCapabilities,
    pullRequestSearchCapabilities,
    cancelSearch: cancellations.cancel,
    getTodoReadHealth: health.get,
    connectionSignIn: authSuppression.signIns,
    clearPullRequestWarnings: open.warnings.clear,
    resolutionWarnings,
    allVisible,
    resetReads,
    dropAllVisible,

    listAllPullRequests({
      page: asked = 1,
      filter,
      ...request
    }: Request.PullRequestListRequest = {}): Promise<PullRequestPage> {
      // Pages count from 1, so 0 and negative numbers become 1.
      const page = Math.max(asked, 1)
      if (filter) {
        return timing.timed('listAllPullRequests (filtered)', { page, providerId: filter.providerId }, () =>
          cache.current('pull request list', () => backend.listPullRequestsPage({ ...request, filter, page })),
        )
      }
      // Without a filter the page is cut from the open snapshot, and `readPage` gets nothing but
      // the number. The call is still answered.
      if (request.forceSync)
        log.warn('listAllPullRequests: forceSync ignored on the unfiltered slice path (orvane#941)')
      return timing.timed('listAllPullRequests (slice)', { page }, () => open.readPage(page))
    },

    listAllVisibleIssues({ page = 1, cursor, forceSync = false }: Request.PagingRequest = {}) {
      // The first page gives `all-visible:[1,null,false]`, as JSON writes a missing cursor as
      // `null`. Since `forceSync` is part of the key, a forced call never joins an unforced one
      // that is already running.
      const key = allVisiblePrefix + JSON.stringify([page, cursor, forceSync])
      return cache.read({ key, operation: 'issue list', lifetime: lifetimes.none }, async () => {
        // Taken before the backend is asked. If the pages are dropped meanwhile, the answer
        // carries the old token and can be recognized as outdated; taken afterwards, the old rows
        // would look current.
        const readToken = allVisible.current()
        return { ...(await backend.listAllVisibleIssues({ page, cursor, forceSync })), readToken }
      })
    },

    // A cancelled search doesn't reject: it resolves to an empty page marked `cancelled`.
    searchIssues: (options: Request.SearchOptions<Request.IssueCriteria> & { readId?: string }) =>
      search(
        'searchIssues',
        options,
        backend.searchIssues,
        nameRows('issues', emptyRowPage<ProviderIssueRow>(options.page)),
        ({ issues }) => issues.length,
      ),

    searchPullRequests: (options: Request.SearchOptions<Request.PullRequestCriteria> & { readId?: string }) =>
      search(
        'searchPullRequests',
        options,
        backend.searchPullRequests,
        nameRows('pullRequests', emptyRowPage<ProviderPullRequestRow>(options.page)),
        ({ pullRequests }) => pullRequests.length,
      ),

    countIssues: (request: Request.CountRequest<Request.IssueCriteria>) =>
      cache.current('count', () => backend.countIssues(request)),
    countPullRequests: (request: Request.CountRequest<Request.PullRequestCriteria>) =>
      cache.current('count', () => backend.countPullRequests(request)),

    refresh: () =>
      refreshProviders(
        {
          // With `ownIdentity` the stored single items survive, so the next reads can be compared
          // with them.
          reset: () => resetReads({ ownIdentity: true }),
          currentToken: allVisible.current,
          listProviders: () => listProviders({ force: true }),
          readOpen: () => open.read({ forceRefresh: true, forceSync: true, readPacedProviders: true }),
          readClosed: () => closed.read({ forceRefresh: true, forceSync: true }),
          readIssues: () => issuePages.listAllIssues({ forceSync: true }),
          announce() {
            open.announce()
            for (const list of Object.values(repoLists)) list.announce()
          },
        },
        parts,
      ),

    refreshRepoList: (kind: keyof typeof repoLists): void => {
      // Dropped first, so that pages answering the announcement cause a new read.
      repoLists[kind].drop()
      repoLists[kind].announce()
    },

    /** Looks for the person's organizations and repositories again. */
    async refreshAllVisibleScope() {
      // The order matters: the all-visible pages are dropped only once the new organizations have
      // arrived, so that pages reloading on the event see the new scope. If that read fails, the
      // old pages stay.
      repoConnections.invalidate()
      await listings.listOrgs({ forceRefresh: true })
      return { allVisibleDropToken: dropAllVisible(true) }
    },

    retryFailedPullRequests(): Promise<void> {
      // Suppression is released first, as it would otherwise hold back the providers that are to
      // be tried again.
      authSuppression.release()
      return open.retryFailed()
    },

    /**
     * Reads a provider's issues again for the to-do list, because a smaller read has found a problem with the provider,
     * or found it gone.
     */
    async recheckIssues(providerId: ProviderId): Promise<void> {
      // A failure already on record needs no second read. A provider without an entry counts as
      // not failed and is read.
      if (!health.get().issues[providerId]?.failure) await issuePages.listIssuesForProviders([providerId])
    },

    onProviderWarningsObserved(listener: WarningsListener): () => void {
      warningListeners.add(listener)
      return () => void warningListeners.delete(listener)
    },

    notePullRequestWrite: backend.notePullRequestWrite,
    noteIssueWrite: backend.noteIssueWrite,

    // Takes no pull request, so it drops the cached reads of them all. The stored copies in
    // `points.items` stay: they answer `cachedOnly` reads and serve as the earlier copy for the
    // next comparison.
    dropPullRequestReadsAfterWrite: (): void => {
      backend.notePullRequestWrite()
      open.invalidate()
      closed.outdate()
      cache.invalidatePrefix('pr:')
      repoLists.pullRequests.forget()
    },

    dropIssueReadsAfterWrite: (
      issue?: { nodeId: string },
      previous?: { expectedNodeId?: string },
      { domain }: { domain?: string } = {},
    ): void => {
      backend.noteIssueWrite()
      cache.invalidatePrefix(issuePagePrefix)
      // Must match the states in the issue keys, where a lookup without a state is stored as
      // `default`. The state stands before the host there, so a single prefix can't cover all
      // states of one installation. With a `domain` this gives eight prefixes: four states, each
      // with the host and without one. For `issue:github:` the last colon matters, as it keeps
      // `issue:githubEnterprise:` out.
      const states = ['default', 'open', 'closed', 'all']
      const prefixes = domain
        ? states.flatMap((state) =>
            [domain, ''].map((host) => `issue:githubEnterprise:${state}:${enterpriseHostKey(host)}:`),
          )
        : ['issue:github:']
      for (const prefix of prefixes) cache.invalidatePrefix(prefix)
      if (domain) issueCarryForward.clearInstallation('githubEnterprise', enterpriseHostKey(domain))
      else issueCarryForward.clearProvider('github')
      repoLists.issues.forget()
      dropAllVisible(true)
      // Of a deletion it is not said which issue it was.
      const isWritten = (id: string) => !issue || id === issue.nodeId || id === previous?.expectedNodeId
      // The cache entries above go for the whole installation, but stored copies only where the
      // write concerns them. With `nodeId` A and `expectedNodeId` B, copies of A and B go and C
      // stays; without `issue` all under the prefixes go. An entry without a value goes too,
      // because an issue that was not found may exist after the write.
      points.items.forget(
        ({ key, value }) =>
          prefixes.some((prefix) => key.startsWith(prefix)) && (!value || ('id' in value && isWritten(value.id))),
      )
    },

    // Meant for the shutdown, since the cache can't be opened again: a later read could still ask
    // a host, but its answer would not be cached.
    dispose(): void {
      backend.invalidateReadConnection()
      cancellations.dispose()
      resolutionWarnings.dispose()
      points.items.flush()
      cache.close()
    },
  }
}

/**
 * Derived from the returned object, so a method added there is part of the type at once.
 */
export type ProviderReads = ReturnType<typeof createProviderReads>
