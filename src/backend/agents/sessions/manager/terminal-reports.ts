import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { ContextDelivery } from '#backend/agents/sessions/context/context-delivery.ts'
import type { PromptContextSources } from '#backend/agents/sessions/chat/queue/prompt-sources.ts'
import type { ManagerRooms } from './agent-session-manager.ts'
import type { LaunchAsk } from './start/admit-launch.ts'
import type { TerminalTurnReports } from './limits/terminal-turns.ts'
import type { TerminalAgentSession } from './ports/terminal-agents.ts'
import type { TerminalConversationFacts } from './stream/bind-terminal-conversation.ts'

/** The manager, as agents in terminals see it. */
export interface TerminalSessionReports extends TerminalTurnReports {
  /** Makes this the session's live object. */
  register(session: TerminalAgentSession): void
  owns(session: TerminalAgentSession): boolean
  isStopping(sessionId: string): boolean
  /** Stores and announces the session. `landed`: a turn has just ended. */
  onStateChanged(session: TerminalAgentSession, landed: boolean): void
  /** Announces a session that has no live object. */
  announceSession(sessionId: string): void
  /** Called when the person has prompted the agent in its terminal. */
  onPromptTurn(session: TerminalAgentSession): void
  /** Called when a stop was not confirmed, and somebody has to look after its process. */
  onRecoveryPending(): void
  relaunchAsBackgroundAttach(session: TerminalAgentSession, conversationId: string): Promise<boolean>
  bindTerminalConversation(facts: TerminalConversationFacts): void
  handleFreshConversation(sessionId: string): void
  /** Waits until the agent may start, and answers it as it is set up by then. Fails when it can't start. */
  admitLaunch(sessionId: string, adapter: AgentAdapter, launch: LaunchAsk): Promise<AgentAdapter>
  promptContextOf(sessionId: string, text: string): PromptContextSources
  noteContextDelivered(sessionId: string, delivered: ContextDelivery): void
}

export function createTerminalSessionReports(rooms: ManagerRooms): TerminalSessionReports {
  const { limits, prompts, reconnecting, records, starting, stopping, stream } = rooms
  return {
    ...limits.createTerminalTurnReports(),
    register: stream.registerTerminal,
    owns: stream.ownsTerminal,
    isStopping: stopping.isStopping,
    onStateChanged: stream.handleTerminalState,
    announceSession: records.broadcastSession,
    onPromptTurn: ({ id }) => limits.noteAcceptedSend(id, { text: '' }),
    onRecoveryPending: stopping.sweepUnconfirmedStopsSoon,
    relaunchAsBackgroundAttach: reconnecting.relaunchOnBackgroundWorker,
    bindTerminalConversation: stream.bindTerminalConversation,
    handleFreshConversation: (id) => stream.handleFreshConversation(id, false),
    admitLaunch: starting.admitLaunch,
    promptContextOf: prompts.promptContextOf,
    noteContextDelivered: prompts.noteContextDelivered,
  }
}
