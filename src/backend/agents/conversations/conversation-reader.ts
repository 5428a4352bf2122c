import type { SessionUpdate } from '#common/session/updates.ts'

/**
 * Follows what agent programs write of their conversations: the only one that opens their files and databases for that, in a
 * thread of its own. Each record is read and translated once, and handed to every follower that is behind it.
 *
 *   file of lines ─┐                                    ┌─► feed of a page, held history
 *   rows of a      ├─► records, in their order ─► batch ├─► search index
 *   database       │   (adapters/NAME translates)       ├─► insights
 *   document ──────┘                                    └─► kept copy, folds (title, spend, cache)
 */
export interface ConversationReader {
  /** Hands on all that comes after `from`, and goes on as the program writes. Answers how to stop. */
  follow(conversation: ConversationRef, from: Position | null, follower: ConversationFollower): () => void
}

export interface ConversationRef {
  sessionId: string
  adapterId: string
  accountId: string | null
  conversationId: string
}

/** JSON that survives a restart. It names the record, and what tells whether the ones before it are still the same. */
export type Position = string

export interface ConversationFollower {
  /** The next batch comes once this one is settled. A follower that stored its `position` gets nothing twice. */
  take(batch: ConversationBatch): Promise<void>
  /** The program has rewritten what this follower has read: it begins anew. */
  restart(): void
}

export interface ConversationBatch {
  records: readonly ConversationRecord[]
  position: Position
  /** Nothing more was written by now. */
  isLatest: boolean
}

export interface ConversationRecord {
  at: string | null
  updates: readonly SessionUpdate[]
  /** A helper's words are never those of the agent that the person talks to. */
  speaker: 'main' | { childRun: string }
}
