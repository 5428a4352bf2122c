import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { ContextDelivery } from '#backend/agents/sessions/context/context-delivery.ts'
import type { PromptContextSources } from '#backend/agents/sessions/chat/queue/prompt-sources.ts'
import type { ManagerRooms } from './agent-session-manager.ts'
import type { LaunchAsk } from './start/admit-launch.ts'
import type { TerminalTurnReports } from './limits/terminal-turns.ts'
import type { TerminalAgentSession } from './ports/terminal-agents.ts'
import type { TerminalConversationFacts } from './stream/bind-terminal-conversation.ts'

/** What agents in terminals tell the manager, and ask it. */
export interface TerminalSessionReports extends TerminalTurnReports {
  /** From here on it is the session's live object. */
  register(session: TerminalAgentSession): void
  owns(session: TerminalAgentSession): boolean
  isStopping(sessionId: string): boolean
  /** Stores and announces it. `landed`: a turn has just ended. */
  onStateChanged(session: TerminalAgentSession, landed: boolean): void
  /** For a session without a live object. */
  announceSession(sessionId: string): void
  /** The person has prompted it in its terminal. */
  onPromptTurn(session: TerminalAgentSession): void
  /** A stop was not confirmed, and somebody has to look after its process. */
  onRecoveryPending(): void
  relaunchAsBackgroundAttach(session: TerminalAgentSession, conversationId: string): Promise<boolean>
  bindTerminalConversation(facts: TerminalConversationFacts): void
  handleFreshConversation(sessionId: string): void
  /** Answers the agent as it is set up by the time that it may start; fails when it can't. */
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
