import type { ObservedSettings } from '#common/session/observed-settings.ts'
import type { PromptCacheReading } from '#common/session/prompt-cache.ts'
import type { SessionState } from '#common/session/state.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

export interface TranscriptFeed {
  transcriptPath?: string
  history(): Promise<{
    epoch: string
    log: SequencedUpdate[]
    transcriptStatus: string
    transcriptTruncated: boolean
  }>
}

/** The transcript was read to its end. */
export interface TranscriptPass {
  path: string
  size: number
}

export interface TranscriptFeedStart {
  sessionId: string
  adapterId: string
  conversationId: string
  cwd: string
  accountId: string | null
  phase: SessionState
  callbacks: {
    /** `agentsKilledAt` is in milliseconds. */
    onObservation(observation: ObservedSettings & { agentsKilledAt?: number }): void
    onTitle(title: string): void
    onPromptCache(reading: PromptCacheReading | undefined): void
    /** The conversation goes on under this id. */
    onContinuation(conversationId: string): void
    /** Comes after the updates that were read. */
    onPass(pass: TranscriptPass): void
    /** What the program writes while it is followed. */
    onLiveUpdate(update: SessionUpdate, at: string): void
    onTouchedPaths(paths: string[]): void
    /** Nothing more will be added to the transcript. */
    onProcessEnded: () => void
  }
  /** To what continuations belong that are older than this start. */
  continuationsBeforeAttach: 'history' | 'current'
}

/** Reads along in the transcripts that agent programs write in their terminals. */
export interface TranscriptFeeds {
  /** Takes the place of the session's feed, unless that follows the same conversation. */
  start(feed: TranscriptFeedStart): void
  stop(sessionId: string): void
  /** Reads at once. `transcriptPath`: where a hook says that the transcript lies. */
  poke(sessionId: string, state: SessionState, transcriptPath?: string): void
  /** Reads what the program wrote last, and closes what it left open. A `stop` right after it waits for that. */
  endProcess(sessionId: string): void
  /** Where to look whether this conversation was continued. */
  continuationSource(sessionId: string, conversationId: string): { path: string; startOffset: number } | undefined
  readTitle(sessionId: string): Promise<{ title: string | null; available: boolean }>
  /** The session is followed by a feed that shows less than all. */
  isOutsidePreview(sessionId: string): boolean
  feedOf(sessionId: string): TranscriptFeed | undefined
  feedPlatformIdOf(sessionId: string): string | undefined
  /** A conversation that runs outside is followed from the moment its history is asked for. */
  settlePreviewStart(sessionId: string): Promise<void>
}
