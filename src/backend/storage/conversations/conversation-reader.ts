import type { SessionUpdate } from '#common/session/updates.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'

/**
 * Reads what agent programs write of their conversations. It is the only one that opens their files and databases for that,
 * in a thread of its own, and translates each record once. Whoever follows a conversation keeps the position up to which it
 * has taken it in, together with what it made of it, and reads on from there.
 */
export interface ConversationReader {
  /** Reads the next records, one batch at a time. */
  read(conversation: ConversationRef, request: ReadRequest): Promise<ConversationBatch>
  /** Null when there is no such conversation. Fails when it can't be read, like `seal`. */
  look(conversation: ConversationRef, place?: number): Promise<ConversationLook | null>
  /**
   * Answers this or an earlier place in a form that can be kept across restarts; null when what lies before `position`
   * was rewritten.
   */
  seal(conversation: ConversationRef, position: Position, place?: number): Promise<Position | null>
  /**
   * Answers, for each conversation, a value that differs whenever there is something new; null for one that doesn't
   * exist.
   */
  listChanges(conversations: readonly ConversationRef[]): Promise<(ConversationChange | null)[]>
}

/** A conversation, and the file or database in which its program keeps it. */
export interface ConversationRef {
  adapterId: string
  conversationId: string
  path: string
  /**
   * Set for the conversation of a sub-agent. Words of sub-agents within other conversations are never taken for those
   * of the agent that the person talks to.
   */
  isSubagent?: true
}

/**
 * A place in a conversation, which only grows as the conversation does: the byte offset in a file of lines, or a number
 * elsewhere.
 */
export interface Position {
  place: number
  /** A hash by which the reader sees whether the records before the place are still those that were read. */
  proof: string
}

export interface ReadRequest {
  /** Where to begin; without it, at the beginning of the conversation. */
  after?: Position | { place: number }
  /** Begins this many bytes before `after`, or before the end. */
  bytesBefore?: number
  /** Of a conversation with more than `limitBytes`, only the last `windowBytes` are read. */
  end?: { limitBytes: number; windowBytes: number }
  /** The place at which the read ends at the latest. */
  until?: number
  /** The approximate size of a batch. */
  bytes?: number
  /**
   * `words`: gives the text of messages, and of all other updates only that they happened. `notes`: gives no updates at
   * all.
   */
  only?: 'words' | 'notes'
  /** Whether the turn is over. Then the translator also gives what it holds back until the end of a conversation. */
  isTurnOver?: boolean
  /**
   * Translates records anew that others have read already. A reader that shows a part of the past needs the calls that
   * were open there.
   */
  anew?: boolean
}

export interface ConversationRecord {
  start: number
  end: number
  /** An ISO time. */
  at: string | null
  updates: SessionUpdate[]
  /** Why the turn ended, when the record says so. */
  stopReason?: string
  /** What the record says about the turn beside the conversation. */
  facts?: TurnFacts
  /** Set when the facts are about the turn that the updates begin. Otherwise the facts come first. */
  factsFollow?: true
}

export type ConversationBatch<Kind extends ConversationRecord = ConversationRecord> =
  | { status: 'not-found' | 'rewritten' }
  /** `message` is the text for the log. */
  | { status: 'unreadable'; reason: string; message: string }
  | ({ status: 'ok' } & ReadRecords<Kind>)

export interface ReadRecords<Kind extends ConversationRecord = ConversationRecord> {
  records: Kind[]
  /** The place where the read began; 0 at the beginning of the conversation. */
  start: number
  /** The place at which to read on. */
  position: Position
  /**
   * Records behind the last settled place, which may still change: a line without its end, or a message that is being
   * written.
   */
  open: Kind[]
  /** Whether the read came to the end of the conversation, or to `until`. */
  isLatest: boolean
  /** Whether only the end of the conversation was read. */
  isTruncated: boolean
  size: number
  /** The place from which on records may still change. */
  settled: number
  /** Tags of blocks that the program's host adds to what the person typed. */
  hostBlockTags?: readonly string[]
}

export interface ConversationChange {
  size: number
  /** When the conversation was last changed, in milliseconds. */
  changedAt: number
}

export interface ConversationLook extends ConversationChange {
  /** The place from which on records may still change. */
  settled: number
  /** A hash of the conversation's beginning, up to the place that was asked for. */
  digest: string
}
