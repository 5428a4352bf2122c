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

/** A conversation of an agent program that a session runs in a terminal. */
export interface TerminalConversation {
  sessionId: string
  adapterId: string
  platformSessionId: string
  /** Null for the agent's default account. */
  accountId: string | null
}

/** A transcript file whose messages are in the index. */
export interface HeldTranscriptFile {
  id: number
  adapterId: string
  platformSessionId: string
  accountId: string | null
  /** Null while the file has not been found. */
  path: string | null
}

/**
 * Searches what was said in agent conversations, past and running. Questions never fail because the index is closed,
 * not wanted yet or unusable: their answers say so. The hooks return at once; indexing happens in the background.
 */
export interface TranscriptSearch {
  start(): void
  /** Closes the search. Every later question gets an empty answer. */
  close(): Promise<void>

  status(): TranscriptSearchStatus
  /** To be called when the person opens the search. The first time starts building the index. */
  opened(): Promise<TranscriptSearchStatus>
  /** Counts, for each query, the matches in each session. */
  matchSessions(request: SessionMatchesRequest): Promise<SessionMatches>
  /** Finds the best matches in each of these sessions. */
  sessionHits(request: { query: string; sessionIds: string[] }): Promise<SessionHits[]>
  /** Finds every match within one session. */
  sessionMatches(sessionId: string, query: string): Promise<InSessionMatches>
  search(request: TranscriptSearchRequest): Promise<TranscriptSearchPage>

  /** To be called when a turn of a chat session has ended and its history is stored. */
  turnLanded(sessionId: string): void
  /** To be called when a stored log was compacted, which changes its rows. */
  logRewritten(sessionId: string): void
  logCleared(sessionId: string): void
  /** To be called right before or after sessions are deleted. */
  beforeSessionsDeleted(sessionIds: string[]): void
  bindTerminalConversation(conversation: TerminalConversation, options: { newProcess: boolean }): void
  terminalProcessEnded(sessionId: string): void
  /** To be called when a turn of a terminal session has ended. */
  terminalTurnLanded(sessionId: string): void

  /** @uncalled */
  fileSource(sessionId: string, fileId: number): HeldTranscriptFile | undefined
  listFileSources(sessionId: string): HeldTranscriptFile[]
  /**
   * Reads a part of a transcript file. The request comes from a page, unchecked. Fails with
   * `TranscriptFileNotHeldError` for a file that isn't in the index, like `probeFileWindow`.
   */
  readFileWindow(sessionId: string, request: unknown): Promise<TranscriptFileWindow>
  /** Describes the file as it is now, for comparing it with a window that was read before. */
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
