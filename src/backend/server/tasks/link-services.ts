/*
 * Wires up what ties tasks to pull requests and issues on the hosts. The first function builds the
 * store of link copies, the reader that works with it and the hooks that run after writes; the
 * second takes that result and adds lookups, correlators, the refresher, holds and the pull
 * request watch. From then on events drive the parts: task changes reschedule the holds, account
 * and provider changes empty the lookups, and a stored copy is passed to the watch. Both functions
 * share one `snapshots` and one `reader`. Timers and listeners set up here are handed to
 * `onRelease`, so they end with the services.
 */
import { hasAccess } from '#common/account/auth-state.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { Inbox } from '#backend/agents/sessions/inbox/inbox-service.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import type { HostClocks } from '#backend/providers/data/metering/host-clocks.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import { createHoldService } from '#backend/tasks/holds/hold-service.ts'
import { createHeldTaskWakeScheduler } from '#backend/tasks/holds/wake-scheduler.ts'
import { createAutoAttachableLookup } from '#backend/tasks/links/correlation/auto-attachable.ts'
import { createDeletionGuardPrLookup } from '#backend/tasks/links/correlation/pull-request-facts.ts'
import { createTaskLinkCorrelator } from '#backend/tasks/links/correlation/task-link-correlator.ts'
import { createWorktreeCorrelator } from '#backend/tasks/links/correlation/worktree-correlator.ts'
import { createBranchReads } from '#backend/tasks/links/lookups/branch-reads.ts'
import {
  createRepositoryIdentityResolver,
  type ResolveRepository,
} from '#backend/tasks/links/lookups/repository-identities.ts'
import { createLinkReader } from '#backend/tasks/links/refresh/link-reader.ts'
import { createTaskLinkRefresher } from '#backend/tasks/links/refresh/task-link-refresher.ts'
import { createLinkSnapshotService } from '#backend/tasks/links/snapshots/link-snapshots.ts'
import { createPublishedPrCapture } from '#backend/tasks/links/snapshots/published-pull-requests.ts'
import { createWrittenItems } from '#backend/tasks/links/snapshots/written-items.ts'
import { observeTaskStage } from '#backend/tasks/stages/stage-observer.ts'
import { createPullRequestWatch } from '#backend/tasks/watches/pull-request-watch.ts'
import type { createAccountServices } from '../accounts/account-services.ts'
import type { LinkSnapshots } from '../providers/write-refreshers.ts'
import type { ServiceContext } from '../services.ts'

/**
 * Creates the service that stores copies of linked pull requests and issues. Writes to the hosts need it, so it is
 * built first.
 */
export function createLinkSnapshots(
  { db, logger }: ServiceContext,
  { events, provider }: { events: BackendEventEmitter; provider: ProviderReads },
) {
  const snapshots = createLinkSnapshotService({ db, events, provider })
  const reader = createLinkReader({ db, provider, snapshots, logger: logger.child('links') })
  const afterWrites: LinkSnapshots = {
    ...createWrittenItems({ db, snapshots }),
    // A merged link is never read again, and the write did not say where its head lay.
    afterLinksMerged(linkIds) {
      // The ids are looked up among the links stored now, so a link that was removed in the
      // meantime drops out and is not read.
      const links = db.listLinks().filter(({ id }) => linkIds.includes(id))
      // The read is not awaited, so the write that led here does not wait for the host. The
      // `catch` is needed because nobody else would handle a rejection.
      reader.refreshLinks(links, 'full').catch((err: unknown) => logger.warn('merged links could not be read', { err }))
    },
  }
  return { provider, snapshots, reader, afterWrites }
}

/**
 * Creates the services that link tasks to pull requests and issues, and those that wait for changes of these. Building
 * them asks no host.
 */
export function createLinkServices(
  { db, logger: rootLogger, onRelease }: ServiceContext,
  neighbours: ReturnType<typeof createLinkSnapshots> & {
    events: BackendEventEmitter
    accounts: ReturnType<typeof createAccountServices>
    git: GitService
    inbox: Inbox
    hostClocks: HostClocks
    resolveRepository: ResolveRepository
  },
) {
  const { events, accounts, git, inbox, hostClocks, provider, snapshots, reader } = neighbours
  const logger = rootLogger.child('links')
  // A function and not a value: the refresher and the watch ask again when they need it, and so
  // notice a later sign-in or sign-out.
  const isSignedIn = () => hasAccess(accounts.auth.getAuthState())

  const identities = createRepositoryIdentityResolver(neighbours.resolveRepository)
  const branchReads = createBranchReads(provider)
  const { resolveRepositoryIdentity } = identities
  // The correlators and lookups below get the same `branchReads` and the same resolver. Clearing
  // these two in `forgetLookups` therefore reaches them all.
  const parts = { db, git, events, provider, resolveRepositoryIdentity, branchReads, logger }
  const getAutoAttachablePrsBatch = createAutoAttachableLookup(parts)
  const refresher = createTaskLinkRefresher({ db, reader, snapshots, getAutoAttachablePrsBatch, isSignedIn, logger })

  const holds = createHoldService({ db, provider, reader, hostClocks, logger })
  const wakeScheduler = createHeldTaskWakeScheduler<NodeJS.Timeout>({
    db,
    holds,
    logger,
    now: Date.now,
    // `unref` keeps a pending wake-up from holding the process open when nothing else is left to
    // do.
    setTimer: (run, delayMs) => setTimeout(run, delayMs).unref(),
    clearTimer: clearTimeout,
  })
  const checkHolds = () => wakeScheduler.schedule()
  // Tasks may be on hold already when the services are built. Without this first call, nothing
  // would be scheduled until one of the events below arrives.
  checkHolds()
  onRelease(() => wakeScheduler.dispose())

  const prWatch = createPullRequestWatch({ db, provider, reader, inbox, hostClocks, isEnabled: isSignedIn, logger })
  onRelease(() => prWatch.dispose())
  // `onStored` gives back the function that ends the subscription, and that goes to `onRelease`.
  // The watch handles the change on its own; storing does not wait for it.
  onRelease(snapshots.onStored((linkId) => void prWatch.linkChanged(linkId)))

  // What these lookups answered depended on the accounts and providers of that moment, so both are
  // emptied when either changes.
  function forgetLookups(): void {
    identities.clear()
    branchReads.clear()
  }
  // A written pull request can change what is known of a branch but not which repository an
  // address means, so that event clears the branch reads alone.
  onRelease(
    listen(events, {
      'tasks-changed': checkHolds,
      'task-rows-changed': checkHolds,
      'task-stages-changed': checkHolds,
      'task-resources-changed': checkHolds,
      'auth-changed': forgetLookups,
      'providers-changed': forgetLookups,
      'github-pull-request-written': () => branchReads.clear(),
    }),
  )

  const correlators = { ...createTaskLinkCorrelator(parts), ...createWorktreeCorrelator(parts) }
  const links = {
    snapshots,
    reader,
    refresher,
    branchReads,
    resolveRepositoryIdentity,
    isSignedIn,
    getAutoAttachablePrsBatch,
    pullRequestFacts: createDeletionGuardPrLookup(parts),
    ...correlators,
    observeTaskStage: (taskId: string) => observeTaskStage({ ...parts, ...correlators }, taskId),
    onPublishedPr: createPublishedPrCapture({
      ...parts,
      // A link that was just attached is read at once and in all its parts, instead of waiting for
      // the next round of the refresher.
      onAttached: (taskId) => refresher.refreshNow(taskId, { reason: 'published', parts: 'all', bypassFloor: true }),
    }),
  }
  return { links, holds, prWatch }
}

export type LinkServices = ReturnType<typeof createLinkServices>
