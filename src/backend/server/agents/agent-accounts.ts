import { requireAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import {
  createClaudeAccountService,
  type ClaudeAccountService,
} from '#backend/agents/launch/accounts/account-service.ts'
import { accountSlotOf } from '#backend/agents/launch/accounts.ts'
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import type { SignInTerminals } from '#backend/agents/launch/sign-in/auth-terminals.ts'
import { createSignInPrograms } from '#backend/agents/launch/sign-in/sign-in-programs.ts'
import {
  createLimitObservationStore,
  type LimitObservationStore,
} from '#backend/agents/launch/usage/limit-observation-store.ts'
import type { UsageService } from '#backend/agents/launch/usage/usage-service.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { ChatObservers } from '#backend/agents/sessions/manager/manager-ports.ts'
import type { SelectableAccounts } from '#backend/agents/sessions/manager/ports/selectable-accounts.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { Insights } from '#backend/storage/insights/insights.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { withTimeout } from '#common/async/cancellation.ts'
import { isText } from '#common/json/checks.ts'
import type { TerminalChannelService } from '#contract/desktop-channels/terminal-traffic.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import type { ServiceContext } from '../services.ts'

const probeTimeoutMs = 60_000

interface Neighbours {
  events: BackendEventEmitter
  launching: AgentLaunching
  terminal: SignInTerminals
  insights: Insights
  /**
   * Answers the session manager. Not to be called while the services are being built: the manager itself needs
   * `forSessions`.
   */
  sessions: () => AgentSessionManager
}

/** Creates the services for agents' accounts, the programs that sign them in, and their usage. */
export function createAgentAccountServices(context: ServiceContext, neighbours: Neighbours) {
  const { db, logger, onRelease, onShutdown } = context
  const { events, launching, terminal, insights, sessions } = neighbours
  const { accounts, signIns, installs } = launching
  const signInPrograms = createSignInPrograms({
    launching,
    events,
    terminals: terminal,
    logger: logger.child('sign-in'),
  })
  onShutdown(() => installs.cancelAllMutations())
  const list = createClaudeAccountService({
    ...launching,
    db,
    events,
    logger: logger.child('agent-accounts'),
    cancelSignIns: signInPrograms.cancelForAccount,
    trash: context.trash,
    sessions: {
      hasRunningSessions: (accountId) => sessions().hasRunningSessions(accountId),
      accountRemovalImpact: (accountId) => sessions().accountRemovalImpact(accountId),
      removeAccountSessions: (...removal) => sessions().removeAccountSessions(...removal),
    },
  })
  onRelease(() => list.dispose())
  events.on('adapter-auth-changed', ({ adapterId, accountId, authenticated }) => {
    if (authenticated) sessions().noteSignInRecovered(adapterId, accountId)
  })

  const history = createLimitObservationStore(insights.openDatabase, logger.child('insights'))
  const scopeOfSession = (sessionId: string) => {
    const row = db.getSessionMetadata(sessionId)
    return row && { adapterId: row.adapterId, accountId: accounts.scopes.scope(row.adapterId, row.accountId) }
  }
  const onQuotaHoldChange: ChatObservers['onQuotaHoldChange'] = (sessionId, promptId, change) => {
    const scope = scopeOfSession(sessionId)
    if (!scope) return
    const reason = change.change === 'released' ? change.cause : undefined
    const { adapterId: agent, accountId } = scope
    history.event({ kind: change.change, agent, accountId, sessionId, promptId, reason, at: Date.now() })
  }

  return {
    list,
    ...signInPrograms,
    forSessions: {
      accounts: selectableAccounts(context, launching, list, history),
      onQuotaHoldChange,
      refreshLogin: list.scheduleLoginRefresh,
    },
    /**
     * To be called with each update of a session. A turn that ends without a failure shows that a refused sign-in works
     * again.
     */
    noteUpdate(sessionId: string, update: SessionUpdate): void {
      const scope = update.type === 'turn_complete' && update.stopReason === 'end_turn' && scopeOfSession(sessionId)
      // Not while the update is being stored: the news starts the sessions that waited for it.
      if (scope) queueMicrotask(() => signIns.recordAccepted(accountSlotOf(scope.adapterId, scope.accountId)))
    },
    /**
     * Begins to follow usage. To be called when the manager exists, and before it resumes the sessions of the last run.
     */
    startUsage: () =>
      launching.quotaHolds.start({
        sessions: sessions().createQuotaHoldPort(),
        history,
        probePlanUsage: ({ adapterId, accountId }) =>
          launching.probes.run(
            { adapter: requireAdapter(launching.getAdapterMap(), adapterId), accountId, label: 'usage-probe' },
            async (session, initialize) => {
              await withTimeout(initialize(), probeTimeoutMs)
              const answer = await session.readPlanUsage()
              if (answer.kind === 'failed') throw new Error(`${session.adapterName} did not tell its usage.`)
              return answer.kind === 'reading' ? answer.reading : answer.kind === 'unreadable' ? undefined : null
            },
          ),
        readSessionPlanUsage: ({ adapterId, accountId }, now, startedAfter) =>
          sessions().readAccountPlanUsage(adapterId, accountSlotOf(adapterId, accountId), {
            now,
            startedAfter: startedAfter ?? undefined,
          }),
      }),
  }
}

function selectableAccounts(
  { db }: ServiceContext,
  { accounts }: AgentLaunching,
  list: ClaudeAccountService,
  history: LimitObservationStore,
): SelectableAccounts {
  return {
    readLogin: list.readLogin,
    noteMove: ({ adapterId: agent, sessionId, fromAccountId: accountId, toAccountId, trigger: reason }) =>
      history.event({ kind: 'moved', agent, accountId, toAccountId, sessionId, reason, at: Date.now() }),
    list(adapterId) {
      const stored = db.getSettingParsed(agentSettingKey(adapterId, 'limitFallbackAccounts'))
      const order = Array.isArray(stored) ? stored.filter(isText) : []
      const placeOf = ({ id }: { id: string }) => (order.includes(id) ? order.indexOf(id) : order.length)
      return list
        .listKnown(adapterId)
        .toSorted((a, b) => placeOf(a) - placeOf(b))
        .map(({ id, isCli, label, login, signedInWithoutLogin, signedOut, refused }) => ({
          id: isCli ? null : id,
          label: label || login || 'the default account',
          isReady: Boolean(login ?? signedInWithoutLogin) && !signedOut && !refused && !accounts.scopes.isFenced(id),
        }))
    },
  }
}

/** The name of a subscriber to usage. Pages choose their own names, which are made unique by the page's connection. */
export const callerOnConnection = (connectionId: string, callerId: string) => `${connectionId}\0${callerId}`

/**
 * Adds to the terminals' channel that a page's subscriptions to usage end with the page. The channel hears when a page
 * has gone, whichever way it was connected.
 */
export const endingUsageSubscriptions = (
  channel: TerminalChannelService,
  usage: UsageService,
): TerminalChannelService => ({
  ...channel,
  releaseConnection(connectionId) {
    usage.unsubscribeCallers((caller) => caller.startsWith(callerOnConnection(connectionId, '')))
    channel.releaseConnection(connectionId)
  },
})
