import type {
  InSessionMatches,
  SessionHits,
  SessionMatches,
  SessionMatchesRequest,
  TranscriptFileIdentity,
  TranscriptFileWindow,
  TranscriptSearchPage,
  TranscriptSearchRequest,
  TranscriptSearchStatus,
} from '#common/transcript-search/records.ts'

/** An agent program's own conversation, as a terminal session runs it. */
export interface TerminalConversation {
  sessionId: string
  adapterId: string
  platformSessionId: string
  /** Null for the agent's default account. */
  accountId: string | null
}

/** A transcript file that the index holds messages of. */
export interface HeldTranscriptFile {
  id: number
  adapterId: string
  platformSessionId: string
  accountId: string | null
  /** Null while the file has not been found. */
  path: string | null
}

/**
 * Finds what was said in agent conversations, past and running. Questions never fail because the index is closed, not
 * wanted yet or unusable: their answers say so. The hooks return at once; indexing happens in the background.
 */
export interface TranscriptSearch {
  start(): void
  /** Afterwards every question gets its empty answer. */
  close(): Promise<void>

  status(): TranscriptSearchStatus
  /** The user opened the search; the first time this begins to build the index. */
  opened(): Promise<TranscriptSearchStatus>
  /** Which sessions match each query, and how often. */
  matchSessions(request: SessionMatchesRequest): Promise<SessionMatches>
  /** The best matches of the given sessions. */
  sessionHits(request: { query: string; sessionIds: string[] }): Promise<SessionHits[]>
  /** Every match within one session. */
  sessionMatches(sessionId: string, query: string): Promise<InSessionMatches>
  search(request: TranscriptSearchRequest): Promise<TranscriptSearchPage>

  /** A chat session's turn ended with its history stored. */
  turnLanded(sessionId: string): void
  /** The stored log was compacted, so its rows changed. */
  logRewritten(sessionId: string): void
  logCleared(sessionId: string): void
  /** Call it before the deletion, or right after it. */
  beforeSessionsDeleted(sessionIds: string[]): void
  bindTerminalConversation(conversation: TerminalConversation, options: { newProcess: boolean }): void
  terminalProcessEnded(sessionId: string): void
  /** A terminal session's turn ended. */
  terminalTurnLanded(sessionId: string): void

  fileSource(sessionId: string, fileId: number): HeldTranscriptFile | undefined
  listFileSources(sessionId: string): HeldTranscriptFile[]
  /** Takes a request as it came from a page. Fails with `TranscriptFileNotHeldError`, like the next one. */
  readFileWindow(sessionId: string, request: unknown): Promise<TranscriptFileWindow>
  /** What the file is now, to compare with a window that was read. */
  probeFileWindow(sessionId: string, request: unknown): Promise<TranscriptFileIdentity>
}

export class TranscriptFileNotHeldError extends Error {
  override name = 'TranscriptFileNotHeldError'

  constructor(sessionId: string) {
    super(
      `The search index does not hold this transcript file of session ${sessionId}. Search again to find the message.`,
    )
  }
}
