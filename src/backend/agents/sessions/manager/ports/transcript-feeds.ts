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

/** A read of the transcript to its end. */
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
    /** Called with what the program says of itself. `agentsKilledAt` is in milliseconds. */
    onObservation(observation: ObservedSettings & { agentsKilledAt?: number }): void
    onTitle(title: string): void
    onPromptCache(reading: PromptCacheReading | undefined): void
    /** Called when the conversation goes on under another id. */
    onContinuation(conversationId: string): void
    /** Called after the updates that a read has found. */
    onPass(pass: TranscriptPass): void
    /** Called with what the program writes while it is followed. */
    onLiveUpdate(update: SessionUpdate, at: string): void
    onTouchedPaths(paths: string[]): void
    /** Called when nothing more will be added to the transcript. */
    onProcessEnded: () => void
  }
  /** Whether continuations from before this start belong to the history or to the present conversation. */
  continuationsBeforeAttach: 'history' | 'current'
}

/** Reads along in the transcripts that agent programs write in their terminals. */
export interface TranscriptFeeds {
  /** Starts to follow a conversation. Replaces the session's feed, unless that follows the same one. */
  start(feed: TranscriptFeedStart): void
  stop(sessionId: string): void
  /** Reads at once. `transcriptPath`: where a hook says that the transcript lies. */
  poke(sessionId: string, state: SessionState, transcriptPath?: string): void
  /**
   * Notes the end of the program: reads what it wrote last, and closes what it left open. A `stop` right after it waits
   * for that.
   */
  endProcess(sessionId: string): void
  /** The file and the offset from which on to look whether this conversation was continued. */
  continuationSource(sessionId: string, conversationId: string): { path: string; startOffset: number } | undefined
  readTitle(sessionId: string): Promise<{ title: string | null; available: boolean }>
  /** Whether the session's feed shows less than all. */
  isOutsidePreview(sessionId: string): boolean
  feedOf(sessionId: string): TranscriptFeed | undefined
  feedPlatformIdOf(sessionId: string): string | undefined
  /** Waits until a conversation that runs outside is followed: that begins when its history is asked for. */
  settlePreviewStart(sessionId: string): Promise<void>
}
