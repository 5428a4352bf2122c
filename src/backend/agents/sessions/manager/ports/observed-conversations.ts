import type { SessionRecord } from '#common/session/record.ts'
import type { SessionState } from '#common/session/state.ts'

/** A conversation that an agent program runs outside of Orvane, as its hooks tell of it. */
export interface ObservedConversation {
  id: string
  adapterId: string
  platformSessionId: string
  cwd: string
  accountId: string | null
  accountProven?: boolean
  retainedConversationScope?: string
  transcriptPath?: string
  state: SessionState
  unseen: boolean
  pid?: number
}

/** A conversation whose hook events are ignored. */
export interface SuppressedHooks {
  adapterId: string
  conversationId: string
  pid?: number
  nativeHookRunId?: string
  conversationScope?: string
}

/** Follows conversations that were started outside of Orvane. */
export interface ObservedConversations {
  getSessionByOrvaneId(sessionId: string): ObservedConversation | undefined
  /** Lists the conversations, without those that the manager owns. */
  listSessions(options: { isOwned: (adapterId: string, conversationId: string) => boolean }): SessionRecord[]
  claimSession(sessionId: string): void
  /** Gives the conversation to Orvane, which runs it from now on. False when it wasn't followed. */
  releaseToAgent(sessionId: string): boolean
  /** Ignores hook events of these conversations. The result ends that. */
  suppress(entries: SuppressedHooks[]): () => void
  markRead(sessionId: string): void
  markUnread(sessionId: string): void
  /** Makes the conversation a session of the task. */
  adopt(sessionId: string, taskId: string): Promise<unknown>
}

/** The key of an observed conversation. */
export const conversationKey = (adapterId: string, conversationId: string) => `${adapterId}/${conversationId}`
