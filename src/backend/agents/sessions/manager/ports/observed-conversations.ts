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

/** Whose hook events are ignored. */
export interface SuppressedHooks {
  adapterId: string
  conversationId: string
  pid?: number
  nativeHookRunId?: string
  conversationScope?: string
}

/** Follows conversations that were started outside. */
export interface ObservedConversations {
  getSessionByOrvaneId(sessionId: string): ObservedConversation | undefined
  /** All but those that the manager owns. */
  listSessions(options: { isOwned: (adapterId: string, conversationId: string) => boolean }): SessionRecord[]
  claimSession(sessionId: string): void
  /** The conversation is Orvane's from now on; false when it wasn't followed. */
  releaseToAgent(sessionId: string): boolean
  /** The result undoes it. */
  suppress(entries: SuppressedHooks[]): () => void
  markRead(sessionId: string): void
  markUnread(sessionId: string): void
  /** Makes the conversation one of the task's. */
  adopt(sessionId: string, taskId: string): Promise<unknown>
}

/** Under which an observed conversation is known. */
export const conversationKey = (adapterId: string, conversationId: string) => `${adapterId}/${conversationId}`
