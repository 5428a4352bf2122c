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

/** Several of these are written together or not at all. */
export type IndexOperation =
  | { kind: 'set-meta'; key: IndexMetaKey; value: string }
  /** The named sessions were deleted at that time, in milliseconds. */
  | { kind: 'tombstone'; sessionIds: string[]; at: number }

/** The requests that change the index. They are carried out one by one, in the order sent. */
export interface SearchWrites {
  'set-meta'(request: { key: IndexMetaKey; value: string }): void
  batch(request: { operations: IndexOperation[] }): void
  'purge-slice'(request: { budgetMs: number }): { remaining: boolean }
  'merge-slice'(request: { budgetMs: number }): void
  'file-bind'(request: { keys: TerminalConversation[]; boundAt: number }): void
  'file-save'(request: { sourceId: number; patch: FileSourcePatch }): void
  /** Stores what a read holds: what begins at `from` or later, or everything. False when it is not held any more. */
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
  /** Notes on a source, or on all of a session, why it could not be read. */
  'source-failed'(request: { of: { sourceId: number } | { sessionId: string }; message: string }): void
}

/** The requests that don't, or only what the worker itself remembers. They are answered between the writes. */
export interface SearchQueries {
  'upkeep-due'(request: object): { merge: boolean }
  'session-matches'(request: { queries: { fts: string }[]; sessionIds: string[] | null }): [string, number][][]
  'session-hits'(request: { fts: string; sessionIds: string[]; perSession: number }): MatchedSnippet[]
  anchors(request: { fts: string; sessionId: string; limit: number }): MatchedDoc[]
  /** What was read is held under the answered id, for a commit. */
  'file-read'(request: FileReadRequest & WithReader): { outcome: FileReadOutcome; readId: number }
  'file-window'(
    request: { conversation: ConversationRef; window: FileWindowRequest } & WithReader,
  ): TranscriptFileWindow | null
  'file-identity'(request: { conversation: ConversationRef } & WithReader): TranscriptFileIdentity | null
  'log-read'(request: { sessionId: string; whole: boolean }): {
    outcome: LogReadOutcome
    readId: number
    /** What to hand to the commit. */
    from: number | null
  }
  'log-candidates'(request: { since: number; sessionIds: string[] | null }): IndexCandidate[]
  /** Nobody commits what this read holds. */
  release(request: { readId: number }): void
  /** Nobody waits for this read any more. */
  stop(request: { readId: number }): void
  close(request: object): void
}

/** Leads to who reads conversations. Each request brings its own, and the worker closes it. */
export interface WithReader {
  reader: MessagePort
}

/** A session that may have changed since it was indexed. */
export interface IndexCandidate {
  sessionId: string
  /** Milliseconds. */
  activeAt: number
  /** Nothing was added since. */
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

/** What answers the requests, by their kinds. */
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
  /** A read is still under way: the moment to stop it. */
  z.object({ type: z.literal('read-progress'), id: z.number() }),
  z.object({ type: z.literal('reply'), id: z.number(), ok: z.literal(true), value: z.unknown() }),
  z.object({ type: z.literal('reply'), id: z.number(), ok: z.literal(false), message: z.string() }),
])

export type TranscriptSearchWorkerMessage = z.infer<typeof messageSchema>

/** Null for anything else. */
export function parseSearchWorkerMessage(value: unknown): TranscriptSearchWorkerMessage | null {
  return messageSchema.safeParse(value).data ?? null
}
