import type { SessionState, SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { InboxPointer } from '#backend/agents/sessions/chat/queue/prompt-sources.ts'
import type { UnattendedTurns } from '#backend/agents/unattended/unattended-turns.ts'
import type { SessionFailure } from '#backend/agents/sessions/chat/session-callbacks.ts'

/** Whether the inbox may wake the session now. */
export type InboxWakeStatus = 'idle' | 'busy' | 'dormant' | 'external'

/** How the inbox reaches sessions; the manager binds it. */
export interface InboxWakePort {
  status(sessionId: string): InboxWakeStatus
  /** Sends an empty prompt that makes the agent look at its inbox. */
  sendPointer(sessionId: string): Promise<'released' | 'dispatched' | 'skipped' | (string & {})>
  /** Announces the session, because its record shows something new of the inbox. */
  announce(sessionId: string): void
}

/** A change of a session's state. */
export interface SessionStateReport {
  state: SessionState
  turnFailure?: SessionFailure
  /** The session came to rest without news. */
  landedQuietly: boolean
}

/** The inbox as the manager sees it. */
export interface SessionInbox {
  bindAgent(port: InboxWakePort): void
  /** The turns that sessions begin by themselves. Whatever lets a session go on by itself asks here. */
  turns: Pick<UnattendedTurns, 'begin' | 'follow' | 'letGo' | 'waitsFor'>
  stateChanged(sessionId: string, report: SessionStateReport): void
  /** Notes that the user has stopped the session's turn. */
  noteStopped(sessionId: string): void
  /** Notes that the agent remembers nothing of what it was told. */
  rearm(sessionId: string): void
  newsCount(sessionId: string): number
  /** Whether the agent looks into its inbox when it runs this way. */
  readsInbox(adapter: AgentAdapter, strategy: SessionStrategy): boolean
  unreadCount(sessionId: string): number
  /** What the agent is told of its inbox, asked when a prompt is written. */
  pointerFor(sessionId: string): InboxPointer | undefined
  told(sessionId: string, throughId: number): void
  /**
   * Looks again whether the session is owed a wake: one may have been passed over while something else pointed the
   * agent at its inbox.
   */
  recheckOwedWake(sessionId: string): void
  /** The session that started this one, unless the user works with the child and so is the one to ask. */
  starterToTell(childSessionId: string): string | undefined
  tellSender(senderSessionId: string, targetSessionId: string, text: string): Promise<void>
}
