import type { ResumeSource } from '#common/session/record.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import type { RolloutLinkCache } from '#backend/storage/insights/sources/rollout-links.ts'
import type { TranscriptReader } from '#backend/storage/search/documents/transcript-reader.ts'
import type { Cost, ObservedSettings } from '#common/session/observed-settings.ts'
import type { Environment } from '../agent-adapter.ts'

/** The transcript files that the program writes. A `record` is one parsed line. */
export interface ExternalTranscripts {
  locate?: (
    conversationId: string,
    folder: string,
    accountId: string | null,
    resumeSource?: ResumeSource,
  ) => string | undefined | Promise<string | undefined>
  probeAbsence?: (
    conversationId: string,
    folder: string,
    accountId: string | null,
  ) => TranscriptPresence | Promise<TranscriptPresence>
  /** The program finds its conversation by itself. */
  resumeWithoutLocating?: boolean
  translateLine?: TranscriptReader['translateLine']
  title?: FoldFactory<string | null>
  /** The updates that `translateLine` still holds back in `state`; asked when a turn or a read has ended. */
  flush?: (state: Record<string, unknown>) => SessionUpdate[]
  /** The ISO time of a record; without it, its `timestamp`. */
  timeOf?: (record: unknown) => string | undefined
  /** Why the turn ends, when the record tells. */
  stopReasonOf?: (record: unknown) => string | undefined
  /** The id under which the conversation goes on, when the record tells. */
  continuation?: (record: unknown) => string | undefined
  observeTurnFacts?: (record: unknown) => TurnFacts | null
  observe?: (record: unknown) => FeedObservation | null
  /** Raise it when `observe` reads more than before: transcripts are then read anew. */
  observationVersion?: number
  /** The files that the record changed. */
  observeTouchedPaths?: (record: unknown) => readonly string[] | undefined
  observeSpend?: (record: unknown) => SpendEntry | null | undefined
  observePromptCache?: (record: unknown) => PromptCacheEvent | undefined
  replay?: (
    path: string,
    conversationId: string,
    logger: ScopedLogger,
    /** `at` is an ISO time. */
    emit: (update: SessionUpdate, at?: string) => void,
    options?: ReplayOptions,
  ) => Promise<ReplayResult>
  /** How far a transcript has grown and, unless `positionOnly`, why its last turn failed. Null when it cannot be read. */
  readTurnFailure?: (conversation: {
    sessionId: string
    env: Environment
    positionOnly?: boolean
    transcriptPath?: string
  }) => Promise<LastTurn | null>
  locateSubagents?: (
    conversationId: string,
    transcriptPath: string,
    options?: SubagentLookup,
  ) => Promise<SubagentTranscript[]>
  /** Whether a question or a request for permission was answered in the program itself. */
  toolCallAnswerState?: (transcript: string, call: AskedToolCall) => 'answered' | 'open' | 'unknown'
}

export interface LastTurn {
  /** Grows with the transcript; -1 when there is none. */
  lastStep: number
  failure: string | null
  /** Milliseconds. */
  failureAt: number | null
  data?: unknown
  store?: string
  /** The failure has no time, and is that of the latest turn whenever that was. */
  latestTurnOnly?: true
}

export type TranscriptPresence = 'present' | 'absent' | 'unknown'

/** Makes one value of a transcript, record by record. Its state is JSON, and is kept across restarts. */
export interface TranscriptFold<Value> {
  accept(record: unknown): void
  value(): Value
  toState(): unknown
  /** No later record can change the value. */
  complete?(): boolean
  /** Makes it complete. */
  finishPrefix?(): void
}

export interface FoldFactory<Value> {
  create(): TranscriptFold<Value>
  /** Null for a state that is not this fold's. */
  fromState(state: unknown): TranscriptFold<Value> | null
  /** False spares parsing a last line that isn't finished. */
  mayContainTitle?(partialLine: string): boolean
}

export interface ReplayOptions {
  capBytes?: number
  tailBytes?: number
  /** Gets what a message says beside the conversation, before its updates. Files of lines leave it to `observeTurnFacts`. */
  onFacts?: (facts: TurnFacts, at: string | null) => void
}

export interface ReplayResult {
  status: 'ok' | 'not-found' | 'unreadable'
  /** Of the updates that were emitted. */
  count: number
  truncated: boolean
}

export interface FeedObservation extends ObservedSettings {
  /** Milliseconds. */
  agentsKilledAt?: number
}

/** An entry counts once, however often its `id` comes. */
export interface SpendEntry extends Cost {
  id: string
}

export type PromptCacheEvent =
  | { kind: 'turn-start'; compaction?: true }
  | { kind: 'request-settings'; settings: Record<string, string> }
  | {
      kind: 'request'
      id: string
      at: string
      input: number
      cacheRead: number
      cacheWrite: number
      lifetimeMinutes?: number
      lifetimeMaxMinutes?: number
    }

export interface SubagentLookup {
  /** Spares unpacking compressed transcripts again. */
  links?: RolloutLinkCache
  /** False spares reading the parents' transcripts for `spawnedAt` and `parentCallId`. */
  spawns?: boolean
}

export interface SubagentTranscript {
  filePath: string
  runKey: string
  type?: string
  parentCallId?: string
  parentRunKey?: string
  /** Keeps its tool calls apart from those of other threads. */
  callKeyPrefix?: string
  /** Milliseconds. */
  spawnedAt?: number
}

/** `at` is in milliseconds. */
export type AskedToolCall = { toolCallId: string } | { toolName: string; toolInput: unknown; at: number }
