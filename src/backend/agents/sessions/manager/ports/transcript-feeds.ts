import type { SequencedUpdate } from '#common/session/stream.ts'

export interface TranscriptFeed {
  transcriptPath?: string
  history(): Promise<{
    epoch: string
    log: SequencedUpdate[]
    transcriptStatus: string
    transcriptTruncated: boolean
  }>
}

export interface TranscriptFeedStart {
  sessionId: string
  adapterId: string
  conversationId: string
  cwd: string
  accountId: string | null
  phase: string
  callbacks: {
    onObservation(observation: unknown): void
    onTitle(title: string): void
    onPromptCache(reading: unknown): void
    onContinuation(continuation: unknown): void
    onOpenPrompts(pass: unknown): void
  }
  /** To what continuations belong that are older than this start. */
  continuationsBeforeAttach: 'history' | 'current'
}

/** Reads along in the transcripts that agent programs write in their terminals. */
export interface TranscriptFeeds {
  start(feed: TranscriptFeedStart): void
  /** The session is followed by a feed that shows less than all. */
  isOutsidePreview(sessionId: string): boolean
  feedOf(sessionId: string): TranscriptFeed | undefined
  feedPlatformIdOf(sessionId: string): string | undefined
  settlePreviewStart(sessionId: string): Promise<void>
  noteSnapshotRead(sessionId: string): void
}
