import type {
  ConversationBatch,
  ConversationReader as Reader,
  ConversationRecord,
  ConversationRef,
  ReadRequest,
} from '#backend/storage/conversations/conversation-reader.ts'
import type { FeedObservation, PromptCacheEvent, SpendEntry } from '../adapters/members/transcripts.ts'

/** What a record tells of the program and its session. */
export interface RecordNotes {
  observed?: FeedObservation
  touchedPaths?: readonly string[]
  spent?: SpendEntry
  promptCache?: PromptCacheEvent
  /** The id under which the conversation goes on. */
  continuation?: string
  /** What the fold gets that finds the title. */
  titled?: unknown
}

export interface ToldRecord extends ConversationRecord {
  notes?: RecordNotes
}

/** Tells more of each record than the reader of lower floors does. */
export interface ConversationReader extends Reader {
  read(conversation: ConversationRef, request: ReadRequest): Promise<ConversationBatch<ToldRecord>>
}
