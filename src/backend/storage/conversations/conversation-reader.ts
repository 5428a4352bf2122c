import type { SessionUpdate } from '#common/session/updates.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'

/**
 * Reads what agent programs write of their conversations. It is the only one that opens their files and databases for that,
 * in a thread of its own, and translates each record once. Whoever follows a conversation keeps the position up to which it
 * has taken it in, together with what it made of it, and reads on from there.
 */
export interface ConversationReader {
  /** The next records, as many as are handed on at once. */
  read(conversation: ConversationRef, request: ReadRequest): Promise<ConversationBatch>
  /** Null when there is no such conversation. Fails when it can't be read, like `seal`. */
  look(conversation: ConversationRef, place?: number): Promise<ConversationLook | null>
  /** This or an earlier place as it can be kept across restarts; null when what lies before `position` was rewritten. */
  seal(conversation: ConversationRef, position: Position, place?: number): Promise<Position | null>
  /** For each, what differs whenever there is something new; null for one that isn't there. */
  listChanges(conversations: readonly ConversationRef[]): Promise<(ConversationChange | null)[]>
}

/** A conversation, and the file or database in which its program keeps it. */
export interface ConversationRef {
  adapterId: string
  conversationId: string
  path: string
  /** It is that of a sub-agent, whose words are otherwise never those of the agent that the person talks to. */
  isSubagent?: true
}

/** Places only grow with the conversation. They are byte offsets in a file of lines, and numbers elsewhere. */
export interface Position {
  place: number
  /** Tells whether the records before the place are still those that were read. */
  proof: string
}

export interface ReadRequest {
  /** Without it, from the beginning. */
  after?: Position | { place: number }
  /** Begins so many bytes before `after`, or before the end. */
  bytesBefore?: number
  /** Of a conversation with more bytes only so many at its end are read. */
  end?: { limitBytes: number; windowBytes: number }
  /** Ends there at the latest. */
  until?: number
  /** The size of a batch, about. */
  bytes?: number
  /** `words`: what was said, and of the other updates only that they were. `notes`: no updates at all. */
  only?: 'words' | 'notes'
  /** The turn is over: what the translator holds back comes with the end of the conversation. */
  isTurnOver?: boolean
  /** Translates anew what others have read. Whoever shows a part of the past needs the calls that were open there. */
  anew?: boolean
}

export interface ConversationRecord {
  start: number
  end: number
  /** An ISO time. */
  at: string | null
  updates: SessionUpdate[]
  /** Why the turn ends, when the record tells. */
  stopReason?: string
  /** What it says beside the conversation. */
  facts?: TurnFacts
  /** The updates begin the turn that the facts are of; otherwise the facts come first. */
  factsFollow?: true
}

export type ConversationBatch<Kind extends ConversationRecord = ConversationRecord> =
  | { status: 'not-found' | 'rewritten' }
  /** `message` is what the log says of it. */
  | { status: 'unreadable'; reason: string; message: string }
  | ({ status: 'ok' } & ReadRecords<Kind>)

export interface ReadRecords<Kind extends ConversationRecord = ConversationRecord> {
  records: Kind[]
  /** Where the read began; 0 at the beginning of the conversation. */
  start: number
  /** Where to read on. */
  position: Position
  /** What follows the records but may still change: a line without its end, or a message that is being written. */
  open: Kind[]
  /** Nothing more was there, or it was not asked for. */
  isLatest: boolean
  /** Only the end of the conversation was read. */
  isTruncated: boolean
  size: number
  /** What lies from here on may still change. */
  settled: number
  /** Tags of blocks that the program's host adds to what the person typed. */
  hostBlockTags?: readonly string[]
}

export interface ConversationChange {
  size: number
  /** Milliseconds. */
  changedAt: number
}

export interface ConversationLook extends ConversationChange {
  /** What lies from here on may still change. */
  settled: number
  /** Another one when the conversation begins otherwise, up to the place that was asked for. */
  digest: string
}
