import type { SequencedUpdate } from '#common/session/stream.ts'

/** What pages are told of the index of all conversations. */
export interface TranscriptSearchStatus {
  /** The index can be used. */
  available: boolean
  /** The user has opened the search at least once, so the index is kept. */
  activated: boolean
  /** The first reading of the conversations that were there already. */
  backfill: { running: boolean; sessionsDone: number; sessionsTotal: number }
  /** Why the index cannot be used. */
  openError?: string
}

export type MessageRole = 'user' | 'assistant'

/** Where a message begins: in the stored log of its session, or in the file that the agent program wrote. */
export type TranscriptAnchor =
  | { kind: 'acp'; logId: string | null; rowId: number; seq: number }
  | { kind: 'file'; fileId: number; offset: number }

export interface TranscriptHit {
  role: MessageRole
  /** Part of the message; each match stands between U+0001 and U+0002. */
  snippet: string
  /** Milliseconds. */
  at: number | null
  anchor: TranscriptAnchor
}

export type SearchRefusal = 'unavailable' | 'inactive'

export interface SessionMatchesRequest {
  queries: string[]
  /** Absent or null: every session. */
  sessionIds?: string[] | null
}

export interface SessionMatchCount {
  sessionId: string
  taskId: string | null
  hitCount: number
}

export interface SessionMatchesAnswer {
  status: 'ok' | 'too-short' | SearchRefusal
  /** Most recently active first. */
  sessions: SessionMatchCount[]
  /** The parts of the query that are too short to look for. */
  ignored: string[]
}

export interface SessionMatches {
  /** One answer per query, in their order. */
  answers: SessionMatchesAnswer[]
  progress: TranscriptSearchStatus
}

export interface TranscriptSearchRequest {
  query: string
  /** Looks only at sessions of this agent, repository or task. */
  filters?: { adapterId?: string; repoId?: string; taskId?: string }
  /** `nextCursor` of the page before. */
  cursor?: string | null
}

export interface FoundSession extends SessionMatchCount {
  adapterId: string
  hits: TranscriptHit[]
}

export interface TranscriptSearchPage {
  status: SessionMatchesAnswer['status']
  sessions: FoundSession[]
  nextCursor: string | null
  progress: TranscriptSearchStatus
}

export interface SessionHits {
  sessionId: string
  hits: TranscriptHit[]
}

export interface InSessionMatches {
  anchors: TranscriptAnchor[]
  /** There are more matches than these. */
  truncated: boolean
}

export interface FileWindowRequest {
  fileId: number
  /** The place in the file, in bytes. */
  offset: number
  direction: 'around' | 'before' | 'after'
  budgetBytes?: number
}

/** Tells whether a transcript file is still the one that was read. */
export interface TranscriptFileIdentity {
  size: number
  headHash: string
}

/** A stretch of an agent program's own transcript file. */
export interface TranscriptFileWindow {
  /** The updates are numbered by their place in the window, from 0. */
  history: { epoch: string; updates: SequencedUpdate[] }
  /** The number of the update that was asked for. */
  anchorSeq: number | null
  /** Where to go on reading; null at the end of the file. */
  earlier: { fileId: number; beforeOffset: number } | null
  later: { fileId: number; afterOffset: number } | null
  identity: TranscriptFileIdentity
}
