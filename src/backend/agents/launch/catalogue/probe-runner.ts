import { homedir } from 'node:os'
import { resolve } from 'node:path'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { ChatSessionCallbacks } from '#backend/agents/sessions/chat/session-callbacks.ts'
import type { ChatSessionServices } from '#backend/agents/sessions/chat/session-services.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { accountSlotOf } from '../accounts.ts'
import type { AgentLaunching } from '../agent-launching.ts'

export interface ProbeRequest {
  adapter: AgentAdapter
  accountId: string | null
  /** The folder that the agent runs in, seen from the user's home folder, which is also the default. */
  cwd?: string
  /** Names the probe in the log. */
  label: string
}

/** Starts agents only to ask them something. Nobody sees such a session, and nothing of it is stored. */
export interface ProbeRunner {
  /**
   * Starts the agent for `ask`, which may call `initialize` to open a conversation. The agent is ended when `ask`
   * settles.
   */
  run<T>(
    request: ProbeRequest,
    ask: (session: AcpAgentSession, initialize: () => Promise<void>) => Promise<T>,
  ): Promise<T>
  /** Ends the probes that run, and refuses further ones. */
  dispose(): Promise<void>
}

const ignore = () => {}

export function createProbeRunner({
  launching,
  database,
  logger,
  version,
}: {
  /** Read at each probe, because the runner itself is a part of the launch services. */
  launching: () => AgentLaunching
  database: ChatSessionServices['database']
  logger: ScopedLogger
  version: string
}): ProbeRunner {
  const running = new Set<AcpAgentSession>()
  let isDisposed = false

  const end = (session: AcpAgentSession) =>
    session
      .terminate({ immediate: true, silent: true })
      .catch((err: unknown) => logger.warn('a probe session could not be ended', { adapterId: session.adapterId, err }))

  const servicesFor = (label: string): ChatSessionServices => ({
    ...launching(),
    logger: logger.child(label),
    database,
    version,
    orbiters: undefined,
    workspaceMcp: undefined,
    nativeHooks: undefined,
    agentEnvironment: async () => ({}),
    parseCodeChangePublished: () => undefined,
    placeTrust: { findUntrusted: () => undefined },
    preTrusts: () => false,
    readCommitted: async () => undefined,
    panelLocationBlock: () => undefined,
    inboxTold: ignore,
    inboxNotTold: ignore,
    recordFact: ignore,
  })

  const callbacks: ChatSessionCallbacks = {
    async admitLaunch({ initializedAdapter, accountId }) {
      launching().gate.assertReady(initializedAdapter, accountId)
      return initializedAdapter
    },
    mayBeginTurn: () => true,
    onAuthFailure(adapterId, accountId, message, generation) {
      const { signIns } = launching()
      const slot = accountSlotOf(adapterId, accountId)
      // An agent from before the last sign-in says nothing about that one.
      if (signIns.generation(slot) === generation) signIns.recordNeedsSignIn(slot, message)
    },
    onStateChange: ignore,
    onUpdate: ignore,
    onFreshConversation: ignore,
    onConversationReplaced: ignore,
    onAllowed: ignore,
    onModeAnswered: ignore,
    onContextDelivered: ignore,
    onFileWrite: ignore,
    onPublishedPr: ignore,
    onLimitTurnSettled: ignore,
    onModeLoweringFailed: ignore,
    onSubagentRunEnded: ignore,
    onHostProcessStarted: ignore,
    onSubagentMessageLost: ignore,
    onQuotaHoldChange: ignore,
    onLinkLost: ignore,
    onTurnFailed: ignore,
    continuesAfterLimit: () => false,
  }

  return {
    async run({ adapter, accountId, cwd = '', label }, ask) {
      if (isDisposed) throw new Error('Orvane is shutting down')
      const folder = resolve(homedir(), cwd)
      const session = new AcpAgentSession({
        ephemeralProbe: true,
        services: servicesFor(label),
        callbacks,
        descriptor: {
          adapterId: adapter.id,
          adapterName: adapter.name,
          adapterConfig: adapter,
          accountId,
          worktreePath: folder,
          repoRootPath: folder,
          repoId: '',
          worktreeId: '',
          orvaneTrusted: false,
          additionalDirectories: [],
        },
      })
      running.add(session)
      try {
        return await ask(session, () => session.initialize(adapter))
      } finally {
        await end(session)
        running.delete(session)
      }
    },
    async dispose() {
      isDisposed = true
      await Promise.all([...running].map(end))
    },
  }
}
