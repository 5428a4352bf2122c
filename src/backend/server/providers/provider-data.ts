/*
 * Sets up what reads from git hosts and trackers: two stores scoped to the present credential, the
 * provider list, a cache of the repositories' connections, the reads and the bridge for their
 * warnings. The reads and the cache get the list through `listProviders`. A `providers-changed`
 * event writes the list to the settings store, from which `listProviders` takes it when the
 * catalogue throws. The tenure tells one sign-in from the next: when `auth-changed` finds a
 * different number, the reads are reset and the warnings cleared. Handlers registered here last
 * until release.
 */
import { digestToken } from '#backend/account/credential.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ProviderOwner } from '#backend/providers/data/backend/leases.ts'
import type { RequestQuota } from '#backend/providers/data/backend/quota.ts'
import type { RequestCounter } from '#backend/providers/data/cadence/pacing.ts'
import { createRepoConnectionsCache } from '#backend/providers/data/backend/repo-connections.ts'
import {
  createProviderReads,
  type ProviderReads,
  type ProviderReadsOptions,
} from '#backend/providers/data/reads/provider-reads.ts'
import { createCredentialScopedStore } from '#backend/providers/data/records/credential-store.ts'
import { withDeviceOnlyConnections } from '#backend/providers/data/records/stored-providers.ts'
import { buildProviderSummaries } from '#backend/providers/integrations/connections/provider-list.ts'
import type { ProviderConnections } from '#backend/providers/integrations/provider-connections.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { LinkRemote } from '#common/providers/remotes/link-hosts.ts'
import { createVisibilityMatcher, type HiddenScopes } from '#common/providers/visibility/visibility-matcher.ts'
import type { createAccountServices } from '../accounts/account-services.ts'
import { providerListCacheKey, providerSnapshotPrefix } from '../accounts/active-organisation.ts'
import type { ServiceContext } from '../services.ts'
import { createProviderWarningsBridge } from './observed-warnings.ts'
import type { ProviderReadsPort } from './provider-actions.ts'
import { watchRepoConnections } from './repo-connections.ts'

interface Neighbours extends Pick<ProviderReadsOptions, 'invalidateAutolinks'> {
  events: BackendEventEmitter
  accounts: ReturnType<typeof createAccountServices>
  providers: ProviderConnections
  lib: GitLibrary
  quota: RequestQuota
  counter: RequestCounter
  hiddenScopes: () => Promise<HiddenScopes>
}

/**
 * Splits the path at its last slash, so that nested groups stay in the owner: 'group/sub/app'
 * gives the owner 'group/sub' and the name 'app'. Without a slash the index is -1, which
 * `Math.max` turns into 0 for the owner, so 'app' gives an empty owner and the name 'app'.
 */
async function listRemotes(lib: GitLibrary, repoPath: string): Promise<LinkRemote[]> {
  return (await (await lib.open(repoPath)).remotes.getRemotes()).map(({ url, domain: host, path }) => {
    const slash = path.lastIndexOf('/')
    return { url, host, owner: path.slice(0, Math.max(slash, 0)), repoName: path.slice(slash + 1) }
  })
}

/** Creates the services that read git hosts and trackers. No host is asked before somebody needs something. */
export function createProviderData(
  { db, logger, onRelease }: ServiceContext,
  { events, accounts, providers, lib, quota, counter, hiddenScopes, invalidateAutolinks }: Neighbours,
) {
  const { apiUrl, holders } = accounts
  // Without an account service the tenure is 0 throughout, so `followAccount` never finds a change
  // and the reads are kept.
  const tenure = () => (apiUrl ? holders.getCredentialTenure() : 0)

  // Answers undefined when an account service is configured but there is no access token.
  // `listProviders` then returns an empty list without asking the catalogue.
  function credential(): ProviderOwner | undefined {
    if (!apiUrl) return { id: 'local', tenure: tenure() }
    const token = holders.getAccessToken()
    // Pages can read it in the settings, so it must not be the digest by which a client names its token.
    return token && { id: digestToken(`provider-store:${token.reveal()}`), tenure: tenure() }
  }

  // Snapshots go to the provider values under their own prefix, while the settings store below
  // uses its keys as they are.
  const snapshots = createCredentialScopedStore({
    credential,
    read: (key) => db.getProviderValue(providerSnapshotPrefix + key),
    write: (key, text) => db.setProviderValue(providerSnapshotPrefix + key, text),
  })
  const settings = createCredentialScopedStore({
    credential,
    read: (key) => db.getSetting(key),
    write: (key, text) => db.setSetting(key, text),
  })

  /**
   * The provider list. While the account service can't be reached, it is the last one, so that the hosts can still be
   * read.
   */
  async function listProviders({ force = false } = {}): Promise<ProviderSummary[]> {
    if (!credential()) return []
    // Taken before the request is awaited, so that the error path can tell whether the credential
    // changed in the meantime. A stored list must not be served for an account that is no longer
    // the present one.
    const captured = settings.capture()
    try {
      return await providers.catalogue.listProviders({ force })
    } catch (err) {
      // A forced call gets the error instead of an old list, because its caller asked for a fresh
      // one. The error also goes on when the capture is outdated or nothing was stored.
      const stored = !force && captured.isCurrent() && settings.providerSeed(providerListCacheKey).providers()
      if (!stored) throw err
      return withDeviceOnlyConnections(stored, buildProviderSummaries(providers.service.getConfigured()))
    }
  }

  // Built anew on each call, since both the hidden scopes and the provider list can change between
  // calls. It rejects when `listProviders` does.
  const visibilityMatcher = async () => createVisibilityMatcher(await hiddenScopes(), [], await listProviders())
  const repoConnections = createRepoConnectionsCache({
    // Leaves out repositories that are not trusted, so the cache does not open them to list their
    // remotes.
    getRepoPaths: () => db.getRepos().flatMap(({ path, trusted }) => (trusted ? [path] : [])),
    listRemotes: (path) => listRemotes(lib, path),
    getProviders: listProviders,
    visibilityMatcher,
  })
  const log = logger.child('provider')
  const reads: ProviderReads = createProviderReads({
    manager: providers.service,
    listProviders,
    tenure,
    store: snapshots,
    quota,
    counter,
    repoConnections,
    visibilityMatcher,
    invalidateAutolinks,
    events,
    log,
  })
  const warnings = createProviderWarningsBridge({ events, provider: reads })

  // The tenure for which the present reads were made. An `auth-changed` event that leaves it as it
  // is must not throw the cached reads away.
  let followedTenure = tenure()
  function followAccount() {
    if (followedTenure === tenure()) return
    followedTenure = tenure()
    reads.resetReads({})
    warnings.clear()
  }
  function followProviders({ providers: list }: { providers: readonly ProviderSummary[] }) {
    // The capture is made when the event arrives, so the list is stored for the credential of that
    // moment. This is the copy that `listProviders` falls back to.
    settings.capture().write(providerListCacheKey, { providers: list })
    reads.resolutionWarnings.followProviders(list)
  }
  events.on('auth-changed', followAccount).on('providers-changed', followProviders)
  onRelease(watchRepoConnections(events, repoConnections.invalidate))
  // The handlers go first, so that no event reaches the warnings or the reads once they are
  // disposed.
  onRelease(() => {
    events.off('auth-changed', followAccount).off('providers-changed', followProviders)
    warnings.dispose()
    reads.dispose()
  })

  const forActions: ProviderReadsPort = {
    refresh: reads.refresh,
    // Names a single provider, whereas `followAccount` passes no ids when the whole account has
    // changed.
    resetProvider: (providerId) => reads.resetReads({ providerIds: [providerId] }),
    notePullRequestWrite: reads.notePullRequestWrite,
    invalidateIssueSearches: () => reads.noteIssueWrite(),
    recordResolution: (key, resolution) => reads.resolutionWarnings.record(key, resolution),
    clearObservedWarnings: warnings.clearForProvider,
    dropPullRequestReadsAfterWrite: reads.dropPullRequestReadsAfterWrite,
    dropIssueReadsAfterWrite: reads.dropIssueReadsAfterWrite,
  }
  // Stays undefined until `noteServed` is first called. It is held in memory only, so it starts
  // anew with each call of `createProviderData`.
  let servedAt: number | undefined
  return {
    reads,
    warnings,
    forActions,
    noteServed: (): void => void (servedAt = Date.now()),
    lastServedAt: () => servedAt,
  }
}

export type ProviderData = ReturnType<typeof createProviderData>
