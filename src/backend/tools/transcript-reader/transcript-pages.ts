import type { SequencedUpdate } from '#common/session/stream.ts'
import type { PendingRequestView } from './pending-requests.ts'

/** How much of each message is shown. Nothing is cut at `raw`. */
export const detailLevels = ['clean', 'outline', 'raw'] as const
export type DetailLevel = (typeof detailLevels)[number]

/** A message of a conversation as agents read it. */
export interface ProjectedMessage {
  /** The message's place in the conversation, counted from 1. */
  number: number
  role: 'user' | 'agent' | (string & {})
  text: string
  /** The log entry with which the message begins. */
  seq: number
  /** Which part of a message this is, such as `2 of 5`, when the message is too long for one page. */
  part?: string
}

export interface PageMessage extends Omit<ProjectedMessage, 'seq'> {
  /** Set when the message's text alone was too long for a page. */
  pageCut?: true
}

export interface TranscriptPage {
  sessionId: string
  label: string
  adapterName: string
  detail: DetailLevel
  total: number
  /** Set when the messages are only those of one part of a transcript file. */
  loadedWindowOnly?: boolean
  pending: PendingRequestView[]
  pendingOmitted?: number
  from: number
  to: number
  hasMore: boolean
  nextCursor: string | null
  newerCursor?: string
  messages: PageMessage[]
}

interface PageInput {
  sessionId: string
  label: string
  adapterName: string
  detail: DetailLevel
  loadedWindowOnly?: boolean
  pending: PendingRequestView[]
  limit?: number
}

/** The message with which a page begins, and the direction in which it takes more. */
export interface PageSeed {
  index: number
  grow: 'older' | 'newer' | 'around'
}

/** Make the cursors of the pages before and after a page that ends at this message. Null when there is no such page. */
export interface CursorMinters {
  older: (index: number) => string | null
  newer?: (index: number) => string | null
}

/** Turns logs into messages, and messages into pages that fit into an agent's context. */
export interface TranscriptPages {
  /** Reads a session's id as agents write it. Undefined when the argument names no session. */
  readSessionId(argument: string): string | undefined
  projectMessages(this: void, updates: readonly SequencedUpdate[], detail: DetailLevel): ProjectedMessage[]
  /**
   * The same messages, with long ones split into parts that each fit on a page. Only cursors that count messages lead
   * from part to part.
   */
  splitLongMessages(messages: readonly ProjectedMessage[]): ProjectedMessage[]
  buildTranscriptPage(
    input: PageInput,
    messages: readonly ProjectedMessage[],
    seed: PageSeed,
    minters: CursorMinters,
  ): TranscriptPage
  /** Makes the cursors that `transcriptPageFromCursor` takes, for a log of this many messages. */
  mintPageCursors(log: { sessionId: string; epoch: string; detail: DetailLevel; total: number }): CursorMinters
  /**
   * Makes the page to which a cursor leads. It fails with a `ToolError` when the cursor doesn't lead into these
   * messages.
   */
  transcriptPageFromCursor(
    input: PageInput & {
      epoch: string
      messages: readonly ProjectedMessage[]
      cursor?: string
      transcriptTruncated?: boolean
    },
  ): TranscriptPage
}
