import { createSessionLivenessWatchdog } from '#backend/agents/sessions/chat/watchdog/liveness-watchdog.ts'
import { bindOperations, type AgentSessionManager } from './agent-session-manager.ts'
import { deliverInboxPointer } from './delivery/inbox-delivery.ts'
import { inboxWakeStatus } from './delivery/inbox-wake-status.ts'
import { createStoredLogs } from './history/pages/stored-log.ts'
import { limitDecisionOf } from './limits/limit-decisions.ts'
import { limitWaitingOf } from './limits/reset-waits.ts'
import { endedTurnRetryOf, endRetriesOfLastRun, turnRetryOf } from './limits/turn-retries.ts'
import { createTurnRetryStore } from './limits/turn-retry-store.ts'
import type { ManagerContext, ManagerServices } from './manager-context.ts'
import { defaultManagerLimits, type ManagerLimits } from './manager-limits.ts'
import { createManagerMemory } from './manager-memory.ts'
import { noOtherAccounts } from './ports/selectable-accounts.ts'
import { noInbox } from './ports/session-inbox.ts'
import { nothingObserved } from './ports/observed-conversations.ts'
import { createStoredPlaces } from './ports/stored-places.ts'
import { noTerminalAgents } from './ports/terminal-agents.ts'
import { createToldItemsStore } from './ports/told-items.ts'
import { noTranscriptFeeds } from './ports/transcript-feeds.ts'
import { createSessionProjection } from './records/session-projection.ts'
import { listSessions } from './records/session-records.ts'
import { createLiveKinds } from './registry/live-kinds.ts'
import { createLiveSessions, type LiveKindTables } from './registry/live-sessions.ts'
import { createSessionRoster } from './registry/roster.ts'
import { createSessionOperations } from './registry/session-operations.ts'
import { toldByAgents } from './start/agent-version.ts'
import { startIdleSleepSweep } from './stopping/idle-sleep.ts'
import { startUnconfirmedSweep } from './stopping/unconfirmed-sweep.ts'
import { broadcastSession } from './stream/broadcast-state.ts'
import { createTouchedWorktrees } from './stream/touched-worktrees.ts'

type Needed = 'db' | 'events' | 'logger' | 'launching' | 'chat' | 'attachmentRootOf'

export type ManagerOptions = Pick<ManagerServices, Needed> &
  Partial<Omit<ManagerServices, Needed>> & { limits?: Partial<ManagerLimits> }

/** Built once for each back end. Services that are left out have nothing to say. */
export function createAgentSessionManager(options: ManagerOptions): AgentSessionManager {
  return bindOperations(createManagerContext(options))
}

/** For tests of what the operations are made of. */
export function createManagerContext(options: ManagerOptions): ManagerContext {
  const { db, events, logger } = options
  const limits = { ...defaultManagerLimits, ...options.limits }
  const memory = createManagerMemory()
  const live = createLiveSessions(() => kinds)
  const operations = createSessionOperations({ findLive: (id) => live.get(id)?.session })
  const inbox = options.inbox ?? noInbox

  const background = new DisposableStack()
  const roster = createSessionRoster({
    events,
    logger,
    listSessions: () => listSessions(context),
    archivedTaskIds: db.getArchivedTaskIds(),
    onTasksArchived: options.onTasksArchived,
    delayMs: limits.rosterDelayMs,
  })
  background.defer(() => roster.dispose())
  const watchdog = createSessionLivenessWatchdog({ listSessions: () => live.acp.values(), logger })
  background.defer(() => watchdog.dispose())

  const touchedWorktrees = background.use(
    createTouchedWorktrees({ db, events, logger, announce: (id) => broadcastSession(context, id) }),
  )

  const context: ManagerContext = {
    places: createStoredPlaces(db),
    terminals: noTerminalAgents,
    observed: nothingObserved,
    feeds: noTranscriptFeeds,
    inbox,
    accounts: noOtherAccounts,
    search: noHooks,
    insights: noHooks,
    taskContext: createToldItemsStore(db),
    agentVersions: toldByAgents,
    awaitingApprovalOf: () => undefined,
    track: () => {},
    ...options,
    limits,
    memory,
    live,
    operations,
    roster,
    watchdog,
    background,
    touchedWorktrees,
    storedLogs: createStoredLogs(db),
    turnRetryStore: createTurnRetryStore({ db, logger }),
    projection: createSessionProjection({
      uiOffer: (id) => memory.uiOffers.get(id),
      authRecovered: (id) => memory.recoveringSignIns.has(id),
      stampWindDown: (record) => ({
        ...record,
        ...(operations.has(record.id, 'stop') && { stopping: true }),
        ...(operations.has(record.id, 'archive') && { archiving: true }),
      }),
      turnRetry: (id) => turnRetryOf(context, id),
      turnRetryEnded: (id) => endedTurnRetryOf(context, id),
      unseen: (id) => memory.unseen.has(id),
      liveTouchedWorktrees: (id) => touchedWorktrees.of(id),
      inbox,
      getAdapterMap: options.launching.getAdapterMap,
      approvals: { awaitingApprovalOf: (id) => context.awaitingApprovalOf(id) },
      limitHeld: ({ id }) => live.acp.get(id)?.pendingPrompts.some(({ quotaHold }) => quotaHold) ?? false,
      limitWaiting: (record, row, held) => limitWaitingOf(context, record, row, held),
      limitOutcome: (id, row) => limitDecisionOf(context, id) ?? row?.limitOutcome,
    }),
  }
  const kinds: LiveKindTables = createLiveKinds(context)
  const sleep = startIdleSleepSweep(context)
  background.defer(() => sleep.dispose())
  background.defer(startUnconfirmedSweep(context))
  inbox.bindAgent({
    status: (id) => inboxWakeStatus(context, id),
    sendPointer: (id) => deliverInboxPointer(context, id),
    announce: (id) => broadcastSession(context, id),
  })
  endRetriesOfLastRun(context)
  return context
}

const ignore = () => {}
const noHooks = {
  turnLanded: ignore,
  logRewritten: ignore,
  logCleared: ignore,
  bindTerminalConversation: ignore,
  turnCompleted: ignore,
  beforeSessionsDeleted: async () => {},
  sessionLogRewritten: async () => {},
}
