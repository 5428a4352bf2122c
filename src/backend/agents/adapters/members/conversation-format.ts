import type { SessionUpdate } from '#common/session/updates.ts'
import type { LineSkip } from '#backend/foundation/files/lines-in-range.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import type { ConversationStore } from '#backend/agents/conversations/stores/conversation-store.ts'
import type { FeedObservation, PromptCacheEvent, SpendEntry } from './transcripts.ts'

/**
 * How a program keeps its conversations, and what their records mean. It works in the thread that reads them, so it holds no
 * live state of the back end. A `record` is one parsed line, or what `open` makes of the program's own store.
 */
export interface ConversationFormat {
  /** Opens a conversation that is no file of lines. Undefined when there is none of this id. */
  open?: (path: string, conversationId: string) => Promise<ConversationStore | undefined>
  /** `state` is the translator's own, the same record for all of a conversation, and plain data. May throw. */
  translateLine(
    record: unknown,
    state: Record<string, unknown>,
    conversationId: string,
    logger: ScopedLogger,
  ): SessionUpdate[]
  /** The updates that `translateLine` still holds back in `state`; asked when a turn has ended. */
  flush?: (state: Record<string, unknown>) => SessionUpdate[]
  /** The ISO time of a record; without it, its `timestamp`. */
  timeOf?: (record: unknown) => string | undefined
  /** Why the turn ends, when the record tells. */
  stopReasonOf?: (record: unknown) => string | undefined
  /** The id under which the conversation goes on, when the record tells. */
  continuation?: (record: unknown) => string | undefined
  observeTurnFacts?: (record: unknown) => TurnFacts | null
  /** A record also holds the prompt that it answers, so each record begins a turn. */
  holdsWholeTurns?: true
  observe?: (record: unknown) => FeedObservation | null
  /** The files that the record changed. */
  observeTouchedPaths?: (record: unknown) => readonly string[] | undefined
  observeSpend?: (record: unknown) => SpendEntry | null | undefined
  observePromptCache?: (record: unknown) => PromptCacheEvent | undefined
  /** The part of the record that its title is made from; nothing for most records. */
  titlePart?: (record: unknown) => unknown
  /** Members that differ for a sub-agent's own conversation. */
  ofSubagents?: Partial<ConversationFormat>
  /** Which lines need not be looked at to find messages. */
  lineSkip?: LineSkip
  /** The tags of blocks that the host adds to what the user typed. */
  hostBlockTags?: readonly string[]
  /** What the log says when a conversation cannot be read. */
  unreadable: string
}

/** The formats by adapter id. */
export type ConversationFormats = Readonly<Record<string, ConversationFormat>>
