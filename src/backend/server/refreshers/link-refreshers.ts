/*
 * Connects the background reads of links with the services and events on which they depend. A
 * refresher runs the jobs at their intervals, and further reads start in between: when pull
 * requests change, a provider gets connected, an agent's turn ends or the watcher reports a push.
 * The listeners, the reconcile and the refresher are registered with `onRelease`. The caller gets
 * the refresher and the push watcher.
 */
import { resolveLinkProvider } from '#common/providers/addresses/classify-link.ts'
import { isGitHostProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import { isBusy } from '#common/session/state.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import { rowsOf } from '#backend/providers/data/backend/pull-request-snapshot.ts'
import { isActiveSession } from '#backend/repos/interest/holders.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import type { InsightsService } from '#backend/storage/insights/insights-service.ts'
import { createInsightsPushObserver } from '#backend/storage/insights/recorders/push-observer.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'
import { createWakeLinkReads } from '#backend/tasks/holds/wake-link-reads.ts'
import type { StageTracker } from '#backend/tasks/stages/stage-tracker.ts'
import type { createAccountServices } from '../accounts/account-services.ts'
import type { ProviderData } from '../providers/provider-data.ts'
import type { ServiceContext } from '../services.ts'
import type { LinkServices } from '../tasks/link-services.ts'
import { createAwaitedTaskRefreshJob } from './awaited-task-refresh.ts'
import { createCheckoutBindingResolver } from './checkout-bindings.ts'
import { createLinearSyncRefreshJob } from './linear-sync-refresh.ts'
import { createPullRequestReconcile } from './pull-request-reconcile.ts'
import { createTaskActivityPushWatcher } from './push-watcher.ts'
import { createRefresher } from './refresher.ts'
import { createTaskLinkRefreshJob } from './task-link-refresh.ts'

interface Neighbours extends LinkServices {
  events: BackendEventEmitter
  accounts: ReturnType<typeof createAccountServices>
  providerData: ProviderData
  git: GitService
  agent: Pick<AgentSessionManager, 'listOpenSessions'>
  insights: InsightsService
  reportStages: StageTracker['reportStages']
}

const reconcileIntervalMs = 2 * 60_000

/** Creates the jobs that refresh the links of tasks in the background. None runs before its first interval is over. */
export function createLinkRefreshers(context: ServiceContext, neighbours: Neighbours) {
  const { db, onRelease } = context
  const { events, accounts, providerData, agent, links, holds, prWatch, reportStages } = neighbours
  const { reads } = providerData
  const logger = context.logger.child('refreshers')
  // Asks for the providers at each call, so a connection that is made or lost later counts from
  // the next run.
  const isConnected = async (test: (id: ProviderId) => boolean) =>
    (await reads.listProviders()).some(({ id, connected }) => connected && test(id))

  const pullRequests = createPullRequestReconcile({
    db,
    events,
    logger,
    getAutoAttachablePrsBatch: links.getAutoAttachablePrsBatch,
    expireBranchPullRequests: (branches) => links.branchReads.expireBranchPullRequests(branches),
    async getOpenPullRequestHeads() {
      // Undefined says that the open pull requests are unknown, because no git host is connected
      // or the fetch failed. An empty set says that no head branch was found. Returning a set
      // after a failed fetch would make open pull requests look as if they were gone.
      const list = (await isConnected(isGitHostProvider)) && (await reads.listAllPullRequestsComplete())
      if (!list || list.fetchFailed) return undefined
      return new Set(rowsOf(list).flatMap(({ pullRequest }) => pullRequest.headBranch ?? []))
    },
  })
  onRelease(() => pullRequests.dispose())
  // Events only ask for a scheduled reconcile, whereas the job below calls `reconcile` itself at
  // its interval.
  const reconcileSoon = () => pullRequests.schedule()
  onRelease(listen(events, { 'pull-requests-changed': reconcileSoon, 'github-pull-request-written': reconcileSoon }))

  const refresher = createRefresher({
    logger,
    isSignedIn: links.isSignedIn,
    hasLiveSessions: () => agent.listOpenSessions().some(isActiveSession),
    lastProviderServedAt: providerData.lastServedAt,
    jobs: [
      createTaskLinkRefreshJob({ db, reader: links.reader, participants: [createWakeLinkReads(db, holds), prWatch] }),
      createAwaitedTaskRefreshJob({ db, links, reportStages, logger }),
      { name: 'pull-request-reconcile', intervalMs: reconcileIntervalMs, run: () => pullRequests.reconcile() },
      createLinearSyncRefreshJob({
        logger,
        listLinks: () => db.listLiveLinks(),
        refreshLinks: (due, scope) => links.reader.readLinks(due, scope),
        // Lets a run notice that the credentials changed while it waited, by comparing this value
        // with the one from its start.
        authEpoch: () => accounts.auth.getCredentialEpoch(),
        isLinearConnected: () => isConnected((id) => id === 'linear'),
        announce: (taskIds) => links.snapshots.announce(taskIds),
      }),
    ],
  })
  onRelease(() => refresher.dispose())
  readLinksOfNewProviders(context, neighbours)

  return { refresher, pushWatcher: followTaskActivity(context, neighbours) }
}

/**
 * Bounds the reads that one event can start: of 250 new links, the first 100 are read and 150 are
 * left out.
 */
const mostNewLinks = 100

/**
 * Reads the links of a provider as soon as it is connected. Until then they show only their addresses, and the person
 * who connects it waits for the rest.
 */
function readLinksOfNewProviders({ db, logger, onRelease }: ServiceContext, { events, links }: Neighbours): void {
  // Starts empty, so the first event counts each connected provider as added. That doesn't read
  // everything again, because `isNew` passes over links that have been synced before.
  let known: ReadonlySet<ProviderId> = new Set()
  onRelease(
    listen(events, {
      'providers-changed'({ providers }) {
        const connected = new Set(providers.filter((provider) => provider.connected).map(({ id }) => id))
        const added = connected.difference(known)
        // Replaced even if nothing was added, so that a provider which is disconnected and
        // connected again counts as new. If the events list a and b, then a, then a and b, the
        // last one adds b.
        known = connected
        if (added.size === 0 || db.isClosed()) return
        const isNew = (link: LinkRecord) => {
          const providerId = link.syncedAt === null ? resolveLinkProvider(link, providers) : undefined
          return providerId !== undefined && added.has(providerId)
        }
        // Nothing awaits this promise, so a failure has to be caught here or it would be an
        // unhandled rejection.
        links.reader
          .refreshLinks(db.listLiveLinks().filter(isNew).slice(0, mostNewLinks), 'standard')
          .catch((err: unknown) => logger.warn('the links of a new provider could not be read', { err }))
      },
    }),
  )
}

/**
 * Reads the links of a task after a push, and after an agent's turn, because pull requests mostly appear or change
 * then.
 */
function followTaskActivity({ db, logger, onRelease }: ServiceContext, { events, git, links, insights }: Neighbours) {
  // The sessions that were last seen busy. The end of a turn is recognised by leaving this set, as
  // a state that isn't busy may be reported repeatedly.
  const working = new Set<string>()
  onRelease(
    listen(events, {
      'state-changed'({ id, state, taskId }) {
        // `delete` is true only if the session was busy before, so further idle states start no
        // second read. A session without a task leaves the set as well, but has nothing to
        // refresh.
        if (isBusy(state)) working.add(id)
        else if (working.delete(id) && taskId) {
          void links.refresher.refreshNow(taskId, { reason: 'turn-ended', parts: 'branches' })
        }
      },
    }),
  )

  // Created once and not within `onPushed`, so that the same observer gets the pushes of all
  // tasks.
  const recordPush = createInsightsPushObserver({ database: db, insights, logger: logger.child('insights') })
  return createTaskActivityPushWatcher({
    logger: logger.child('push-watch'),
    checkoutBindings: createCheckoutBindingResolver(db, git),
    readPushedSha: git.readPushedSha,
    readPushedHistory: git.readPushedHistory,
    baselines: {
      // The watcher may still be at work when the database is closed. A baseline then reads as
      // undefined and a new one is dropped, so neither reaches a closed database.
      get: (worktreeId) => (db.isClosed() ? undefined : db.getPushBaseline(worktreeId)),
      set(...baseline) {
        if (!db.isClosed()) db.setPushBaseline(...baseline)
      },
    },
    onPushed(taskId, push) {
      recordPush(taskId, push)
      // A push is a certain change, whereas a turn may have left the pull requests as they were.
      // This read therefore asks for all parts and sets `bypassFloor`, while the one after a turn
      // asks for the branches and doesn't.
      void links.refresher.refreshNow(taskId, { reason: 'push', parts: 'all', bypassFloor: true })
    },
  })
}
