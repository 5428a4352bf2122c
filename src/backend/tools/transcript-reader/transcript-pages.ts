import type { SequencedUpdate } from '#common/session/stream.ts'
import type { PendingRequestView } from './pending-requests.ts'

/** How much of each message is shown. Nothing is cut at `raw`. */
export const detailLevels = ['clean', 'outline', 'raw'] as const
export type DetailLevel = (typeof detailLevels)[number]

/** A message of a conversation as agents read it. */
export interface ProjectedMessage {
  /** Its place in the conversation, from 1. */
  number: number
  role: 'user' | 'agent' | (string & {})
  text: string
  /** Where in the log it begins. */
  seq: number
  /** Such as `2 of 5`, for a message that is too long for one page. */
  part?: string
}

export interface PageMessage extends Omit<ProjectedMessage, 'seq'> {
  /** Its text alone was too long for a page. */
  pageCut?: true
}

export interface TranscriptPage {
  sessionId: string
  label: string
  adapterName: string
  detail: DetailLevel
  total: number
  /** The messages are those of one part of a transcript file. */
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

/** The message that a page begins with, and where it takes more from. */
export interface PageSeed {
  index: number
  grow: 'older' | 'newer' | 'around'
}

/** Make the cursors of the pages before and after one that ends at this message; null when there is none. */
export interface CursorMinters {
  older: (index: number) => string | null
  newer?: (index: number) => string | null
}

/** Turns logs into messages, and messages into pages that fit into an agent's context. */
export interface TranscriptPages {
  /** Reads a session's id as agents write it. Undefined for what names no session. */
  readSessionId(argument: string): string | undefined
  projectMessages(this: void, updates: readonly SequencedUpdate[], detail: DetailLevel): ProjectedMessage[]
  /** The same messages, each so short that a page holds it whole. Only cursors that count messages lead from part to part. */
  splitLongMessages(messages: readonly ProjectedMessage[]): ProjectedMessage[]
  buildTranscriptPage(
    input: PageInput,
    messages: readonly ProjectedMessage[],
    seed: PageSeed,
    minters: CursorMinters,
  ): TranscriptPage
  /** The cursors that `transcriptPageFromCursor` takes, for a log of so many messages. */
  mintPageCursors(log: { sessionId: string; epoch: string; detail: DetailLevel; total: number }): CursorMinters
  /** Fails with a `ToolError` for a cursor that doesn't lead into these messages. */
  transcriptPageFromCursor(
    input: PageInput & {
      epoch: string
      messages: readonly ProjectedMessage[]
      cursor?: string
      transcriptTruncated?: boolean
    },
  ): TranscriptPage
}
