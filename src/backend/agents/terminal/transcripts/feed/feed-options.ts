import type { PromptCacheReading } from '#common/session/prompt-cache.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { ExternalTranscripts, FeedObservation } from '#backend/agents/adapters/members/transcripts.ts'
import type { TranscriptPass } from '#backend/agents/sessions/manager/ports/transcript-feeds.ts'
import type { UpdateStamp } from '#backend/agents/sessions/update-log/session-update-log.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ConversationReader } from '#backend/agents/conversations/told-record.ts'
import type { PromptCacheObservation } from '#backend/storage/tables/prompt-cache-observations.ts'
import type { TranscriptCheckpoint } from '#backend/storage/tables/transcript-files.ts'

/** `running`: a turn is under way. `terminated`: the program has ended. */
export type FeedPhase = 'running' | 'idle' | 'terminated'

/** `legacy`: a page that gets every stream, and doesn't say which it shows. */
export type WatchKind = 'watched' | 'legacy' | 'unwatched' | 'unknown'

/**
 * What a feed reports. Each callback is for those that have a use for it: a chat's feed wants no title, and only a
 * terminal's has open prompts.
 */
export interface FeedReports {
  onTitle?: (title: string) => void
  onObservation?: (observation: FeedObservation) => void
  onPromptCache?: (reading: PromptCacheReading | undefined) => void
  onPromptCacheObservations?: (observations: PromptCacheObservation[]) => void
  onContinuation?: (conversationId: string) => void
  onTouchedPaths?: (paths: string[]) => void
  /** Called with what the program writes while it is followed, whether or not a page shows it. */
  onLiveUpdate?: (update: SessionUpdate, at: string) => void
  onPass?: (pass: TranscriptPass) => void
  onUnwatched?: () => void
}

export interface FeedOptions extends FeedReports {
  reader: ConversationReader
  sessionId: string
  adapterId: string
  platformSessionId: string
  transcripts: ExternalTranscripts
  phase: FeedPhase
  transcriptPath?: string
  locate: () => string | undefined | Promise<string | undefined>
  /** Finds the title, for an agent whose conversations have no title fold. */
  lookUpTitle: () => Promise<string | null>
  checkpoints: { load(): TranscriptCheckpoint | null; save(checkpoint: TranscriptCheckpoint): void }
  /** The session's stream, as pages get it. */
  stream: {
    emit(update: SessionUpdate, stamp: UpdateStamp): void
    /** Makes pages read the history again. */
    reset(): void
    watchKind(): WatchKind
  }
  /** The feed reads only facts: it keeps no history and emits no updates. */
  statsOnly: boolean
  continuationsBeforeAttach: 'history' | 'current'
  logger: ScopedLogger
  now?: () => number
  limits?: Partial<FeedLimits>
}

export const feedLimits = {
  /** The size from which on the history shows only a window at the transcript's end. */
  historyLimitBytes: 8 * 1024 * 1024,
  historyWindowBytes: 2 * 1024 * 1024,
  runningPollMs: 250,
  idlePollMs: 2000,
  locateGapMs: 3000,
  historyLocateGapMs: 250,
  unwatchedGraceMs: 60_000,
  legacyGraceMs: 30 * 60_000,
  checkpointIntervalMs: 10_000,
  promptCacheReportMs: 5000,
  cacheBreakHorizonMs: 10 * 60_000,
}

export type FeedLimits = typeof feedLimits

/** What the parts of one feed share. */
export interface FeedSetting extends Omit<FeedOptions, 'now' | 'limits' | 'phase'> {
  now: () => number
  limits: FeedLimits
}
