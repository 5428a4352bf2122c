/*
 * Builds the services that act on providers for a person: what is hidden of them, writes to issues
 * and pull requests, and reads of comments, images and links. The actions share one
 * `ConnectionAccess`, which tells whether the person is signed in and whether the credential
 * changed while something ran. After a write, its answer goes to a refresher that holds the cached
 * reads, the link snapshots and the events. Visibility is created apart from the actions and
 * follows changes of account through `auth-changed`.
 */
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import type { HostClocks } from '#backend/providers/data/metering/host-clocks.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { RepositoryResolution } from '#common/providers/read-answers.ts'
import type { AllVisibleToken } from '#common/providers/read-health.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { HttpClient } from '#backend/providers/clients/core/http-client.ts'
import { createAutolinkResolver } from '#backend/providers/data/autolinks/autolink-resolver.ts'
import { createJiraApiBase } from '#backend/providers/data/comments/api-requests.ts'
import { createIssueCommentsReader } from '#backend/providers/data/comments/issue-comments.ts'
import { createItemTokens } from '#backend/providers/data/comments/item-tokens.ts'
import { listProviders, type ConnectionAccess } from '#backend/providers/data/connections/access.ts'
import { resolveRepository } from '#backend/providers/data/connections/resolve-repository.ts'
import { createProviderImages } from '#backend/providers/data/images/provider-images.ts'
import { createItemSearch } from '#backend/providers/data/queries/item-search.ts'
import { createProviderVisibility } from '#backend/providers/data/visibility/visibility-service.ts'
import { createIssueWrites } from '#backend/providers/data/writes/issue-writes.ts'
import { createPullRequestWrites } from '#backend/providers/data/writes/pull-request-writes.ts'
import type { ProviderConnections } from '#backend/providers/integrations/provider-connections.ts'
import type { createAccountServices } from '../accounts/account-services.ts'
import type { ServiceContext } from '../services.ts'
import {
  createIssueWriteRefresher,
  createPullRequestWriteRefresher,
  type DroppableReads,
  type LinkSnapshots,
} from './write-refreshers.ts'

/** The cached reads of the providers, as far as a write or a change of connections affects them. */
export interface ProviderReadsPort extends DroppableReads {
  refresh(): Promise<unknown>
  /** Drops everything that was read through a provider's connections. */
  resetProvider(providerId: ProviderId): AllVisibleToken
  /** Makes running reads invalid, because they began before the write. */
  notePullRequestWrite(): void
  invalidateIssueSearches(connectionId?: string): void
  clearObservedWarnings(providerId: ProviderId): void
  /**
   * The key is the provider's id and the remote URL with a space between them, as
   * `resolveRepository` below builds it.
   */
  recordResolution(key: string, resolution: RepositoryResolution): void
}

interface Neighbours {
  events: BackendEventEmitter
  accounts: ReturnType<typeof createAccountServices>
  providers: ProviderConnections
}

/** Creates the services that know what the person hides of each provider. */
export function createVisibilityServices(
  { db, logger, onRelease }: ServiceContext,
  { events, accounts, providers, dropAllVisible }: Neighbours & { dropAllVisible: () => AllVisibleToken },
) {
  const { apiUrl, holders, userData } = accounts
  const visibility = createProviderVisibility({
    userData,
    db,
    dropAllVisible,
    logger: logger.child('provider-visibility'),
    // Without `apiUrl` there are no accounts, so the fixed id 'local' is the owner. With it the
    // owner is the account's id, which is undefined while there is no account.
    readOwnerId: async () => (apiUrl ? (await providers.tokens.getAccount())?.id : 'local'),
    deviceOnlyInstallations: (providerId) => providers.tokens.deviceOnlyInstallations(providerId, 'outgoing'),
    announce: (change) => void events.emit('provider-visibility-changed', change),
  })
  // `auth-changed` can also come while the credential's tenure is still the same, and then nothing
  // may be forgotten. The tenure last seen tells the two apart. It is updated before
  // `forgetAccount`, so that an event raised during that call finds nothing new.
  let tenure = holders.getCredentialTenure()
  const followAccount = () => {
    if (tenure === holders.getCredentialTenure()) return
    tenure = holders.getCredentialTenure()
    visibility.forgetAccount()
  }
  events.on('auth-changed', followAccount)
  onRelease(() => events.off('auth-changed', followAccount))
  return visibility
}

/**
 * Creates the services that write to the hosts, and read comments, images and links in texts. Nothing is sent before it
 * is needed.
 */
export function createProviderActions(
  context: ServiceContext,
  neighbours: Neighbours & { http: HttpClient; hostClocks: HostClocks; reads: ProviderReadsPort; links: LinkSnapshots },
) {
  const { accounts, providers, http, reads } = neighbours
  const { apiUrl, holders } = accounts
  const logger = context.logger.child('provider')
  const access: ConnectionAccess = {
    manager: providers.service,
    catalogue: providers.catalogue,
    // Without `apiUrl` there is nothing to sign in to, so the person counts as signed in.
    isSignedIn: () => !apiUrl || holders.getAccessToken() !== undefined,
    // Call this before an asynchronous step and ask the returned function after it. It gives false
    // once the tenure differs from the one at the call, which means that the result was obtained
    // under an earlier credential.
    watchCredential() {
      const tenure = holders.getCredentialTenure()
      return () => tenure === holders.getCredentialTenure()
    },
  }
  const { resolveToken, listReadKeys } = createItemTokens(access, providers.tokenSource)
  const itemReads = { logger, fetch: http.fetch, resolveToken, jiraApiBase: createJiraApiBase(http.fetch) }

  return {
    access,
    reads,
    ...createWrites(access, logger, neighbours),
    autolinks: createAutolinkResolver({ access, logger }),
    getIssueComments: createIssueCommentsReader(itemReads),
    searchItems: createItemSearch({ ...itemReads, hostClocks: neighbours.hostClocks }),
    getIssueCommentsReadKeys: listReadKeys,
    images: createProviderImages({
      ...itemReads,
      // A person who is signed out gets an empty list, without the connections being asked.
      listProviders: async () => (access.isSignedIn() ? listProviders(access) : []),
    }),
    async resolveRepository(request: Parameters<typeof resolveRepository>[2]) {
      // Must be taken before the await, or a change during the resolution would go unnoticed. A
      // resolution that outlives its credential is still returned to the caller, but not recorded
      // for later reads.
      const isCurrent = access.watchCredential()
      const resolution = await resolveRepository(access, logger, request)
      if (isCurrent()) reads.recordResolution(`${request.providerId} ${request.remoteUrl}`, resolution)
      return resolution
    },
  }
}

/**
 * Joins each writer to the refresher of its kind. Every callback that a writer gets runs inside
 * `follow`, so that an error thrown by a refresh doesn't reach the writer.
 */
function createWrites(
  access: ConnectionAccess,
  logger: ScopedLogger,
  { events, reads, links }: Parameters<typeof createProviderActions>[1],
) {
  const pullRequests = createPullRequestWriteRefresher({ reads, links, events })
  const issues = createIssueWriteRefresher({ reads, links, events })
  /**
   * Updates what depends on a write. A failure is only logged, because the host has the write, and the person must not
   * be told that it failed.
   */
  function follow(refresh: () => void) {
    try {
      // Only what is thrown before `refresh` returns is caught, so the callbacks must do their
      // work synchronously to be covered.
      refresh()
    } catch (err) {
      logger.warn('the refresh after a write failed', { err })
    }
  }

  return {
    pullRequestWrites: createPullRequestWrites({
      access,
      logger,
      afterWrite: (answer, target) =>
        follow(() => {
          // Comes before the refresh, because any read that the refresh starts would otherwise be
          // made invalid along with the old ones. It runs after a failed write too.
          reads.notePullRequestWrite()
          // A failed write is refreshed as well, with the reason of the failure as its status.
          pullRequests.refresh(answer.ok ? answer : { status: answer.reason }, target)
        }),
    }),
    issueWrites: createIssueWrites({
      access,
      logger,
      invalidateIssueSearches: (connectionId) => follow(() => reads.invalidateIssueSearches(connectionId)),
      afterWrite: (answer, input, { domain }) =>
        follow(() => {
          const scope = { domain: normalizeDomain(domain) }
          if (answer.ok) {
            const isDeletion = input.action === 'delete'
            // A created issue has no earlier state to compare with. For other actions the input is
            // handed on as what was there before.
            const previous = input.action === 'create' ? undefined : input
            return issues.refresh(answer.issue, previous, isDeletion, isDeletion, scope)
          }
          // A failed answer brings no issue to refresh by, so the reads are dropped with only the
          // host as their scope. Pages are told by the event, which passes on the `deletedNodeId`
          // of the answer.
          reads.dropIssueReadsAfterWrite(undefined, undefined, scope)
          events.emit('github-issues-invalidated', { deletedNodeId: answer.deletedNodeId })
        }),
    }),
  }
}
