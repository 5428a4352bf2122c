import type { MessagePort } from 'node:worker_threads'
import { z } from 'zod'
import type {
  FileWindowRequest,
  TranscriptFileIdentity,
  TranscriptFileWindow,
} from '#common/transcript-search/records.ts'
import { logLevels } from '#backend/foundation/logging/logger.ts'
import type { LogReadOutcome } from '../documents/session-log.ts'
import type { FileReadOutcome, FileReadRequest } from '../documents/transcript-slice.ts'
import type { IndexMetaKey } from '../index/index-meta.ts'
import type { MatchedDoc, MatchedSnippet } from '../index/matches.ts'
import type { FileSourcePatch, LogPosition } from '../index/sources.ts'
import type { ConversationRef } from '#backend/storage/conversations/conversation-reader.ts'
import type { TerminalConversation } from '../transcript-search.ts'

/** What the search worker is started with. */
export interface SearchWorkerData {
  indexPath: string
  appDatabasePath: string
}

/** A change of the index. Several are written together or not at all. */
export type IndexOperation =
  | { kind: 'set-meta'; key: IndexMetaKey; value: string }
  /** Marks the sessions as deleted at this time, in milliseconds. */
  | { kind: 'tombstone'; sessionIds: string[]; at: number }

/** Requests that change the index. They are carried out one by one, in the order in which they were sent. */
export interface SearchWrites {
  'set-meta'(request: { key: IndexMetaKey; value: string }): void
  batch(request: { operations: IndexOperation[] }): void
  'purge-slice'(request: { budgetMs: number }): { remaining: boolean }
  'merge-slice'(request: { budgetMs: number }): void
  'file-bind'(request: { keys: TerminalConversation[]; boundAt: number }): void
  'file-save'(request: { sourceId: number; patch: FileSourcePatch }): void
  /**
   * Stores the messages of a read: those that begin at `from` or later, or all. False when the read isn't held any
   * more.
   */
  'file-commit'(
    request: { sessionId: string; sourceId: number; docs: { readId: number }; patch: FileSourcePatch } & (
      | { mode: 'append'; from: number }
      | { mode: 'whole'; from: null }
    ),
  ): boolean
  'log-commit'(request: {
    sessionId: string
    from: number | null
    docs: { readId: number }
    position: LogPosition
  }): boolean
  /** Notes on a source, or on all sources of a session, why it could not be read. */
  'source-failed'(request: { of: { sourceId: number } | { sessionId: string }; message: string }): void
}

/** Requests that leave the index as it is. They are answered between the writes. */
export interface SearchQueries {
  'upkeep-due'(request: object): { merge: boolean }
  'session-matches'(request: { queries: { fts: string }[]; sessionIds: string[] | null }): [string, number][][]
  'session-hits'(request: { fts: string; sessionIds: string[]; perSession: number }): MatchedSnippet[]
  anchors(request: { fts: string; sessionId: string; limit: number }): MatchedDoc[]
  /** Reads messages, and holds them under the answered id for a later commit. */
  'file-read'(request: FileReadRequest & WithReader): { outcome: FileReadOutcome; readId: number }
  'file-window'(
    request: { conversation: ConversationRef; window: FileWindowRequest } & WithReader,
  ): TranscriptFileWindow | null
  'file-identity'(request: { conversation: ConversationRef } & WithReader): TranscriptFileIdentity | null
  'log-read'(request: { sessionId: string; whole: boolean }): {
    outcome: LogReadOutcome
    readId: number
    /** The `from` for the commit. */
    from: number | null
  }
  'log-candidates'(request: { since: number; sessionIds: string[] | null }): IndexCandidate[]
  /** Drops a held read, because nobody will commit it. */
  release(request: { readId: number }): void
  /** Stops a read, because nobody waits for it any more. */
  stop(request: { readId: number }): void
  close(request: object): void
}

/** A port that leads to the reader of conversations. Each request brings its own, and the worker closes it. */
export interface WithReader {
  reader: MessagePort
}

/** A session that may have changed since it was indexed. */
export interface IndexCandidate {
  sessionId: string
  /** Milliseconds. */
  activeAt: number
  /** Whether nothing was added since. */
  current: boolean
}

export type SearchRequests = SearchWrites & SearchQueries
export type SearchRequestKind = keyof SearchRequests
export type RequestFields<Kind extends SearchRequestKind> = Parameters<SearchRequests[Kind]>[0]
export type RequestAnswer<Kind extends SearchRequestKind> = ReturnType<SearchRequests[Kind]>

export interface SearchWorkerRequest {
  id: number
  kind: SearchRequestKind
  fields: RequestFields<SearchRequestKind>
}

/** The functions that answer the requests, by kind. */
export type RequestHandlers<Requests> = {
  [Kind in keyof Requests & SearchRequestKind]: (
    fields: RequestFields<Kind>,
    id: number,
  ) => RequestAnswer<Kind> | Promise<RequestAnswer<Kind>>
}

const messageSchema = z.union([
  z.object({ type: z.literal('ready') }),
  z.object({ type: z.literal('open-failed'), message: z.string() }),
  z.object({
    type: z.literal('log'),
    level: z.enum(logLevels),
    message: z.string(),
    data: z.record(z.string(), z.unknown()).optional(),
  }),
  /** Reports that a read is still running, so that the caller can stop it. */
  z.object({ type: z.literal('read-progress'), id: z.number() }),
  z.object({ type: z.literal('reply'), id: z.number(), ok: z.literal(true), value: z.unknown() }),
  z.object({ type: z.literal('reply'), id: z.number(), ok: z.literal(false), message: z.string() }),
])

export type TranscriptSearchWorkerMessage = z.infer<typeof messageSchema>

/** Checks a message of the worker; null for anything else. */
export function parseSearchWorkerMessage(value: unknown): TranscriptSearchWorkerMessage | null {
  return messageSchema.safeParse(value).data ?? null
}
