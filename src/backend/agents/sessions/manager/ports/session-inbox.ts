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
  /** An empty prompt that makes the agent look at its inbox. */
  sendPointer(sessionId: string): Promise<'released' | 'dispatched' | 'skipped' | (string & {})>
  /** The session's record shows something new of its inbox. */
  announce(sessionId: string): void
}

/** A session came to another state. */
export interface SessionStateReport {
  state: SessionState
  turnFailure?: SessionFailure
  /** Its rest is no news. */
  landedQuietly: boolean
}

/** What the manager tells the inbox of sessions, and asks it. */
export interface SessionInbox {
  bindAgent(port: InboxWakePort): void
  /** Whatever lets a session go on by itself asks here. */
  turns: Pick<UnattendedTurns, 'begin' | 'follow' | 'letGo' | 'waitsFor'>
  stateChanged(sessionId: string, report: SessionStateReport): void
  /** The user has stopped its turn. */
  noteStopped(sessionId: string): void
  /** The agent remembers nothing of what it was told. */
  rearm(sessionId: string): void
  newsCount(sessionId: string): number
  /** Whether the agent looks into its inbox when it runs this way. */
  readsInbox(adapter: AgentAdapter, strategy: SessionStrategy): boolean
  unreadCount(sessionId: string): number
  /** Asked when a prompt is written. */
  pointerFor(sessionId: string): InboxPointer | undefined
  told(sessionId: string, throughId: number): void
  /** A wake may have been passed over while something else pointed the agent at its inbox. */
  recheckOwedWake(sessionId: string): void
  /** The session that started this one, unless the user works with the child and so is the one to ask. */
  starterToTell(childSessionId: string): string | undefined
  tellSender(senderSessionId: string, targetSessionId: string, text: string): Promise<void>
}
