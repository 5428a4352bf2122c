import type { ResumeSource } from '#common/session/record.ts'
import type { RolloutLinkCache } from '#backend/storage/insights/sources/rollout-links.ts'
import type { Cost, ObservedSettings } from '#common/session/observed-settings.ts'
import type { Environment } from '../agent-adapter.ts'
import type { ConversationFormat } from './conversation-format.ts'

/**
 * How to find and follow the conversations that the program writes. The members of `ConversationFormat` stand here too
 * where a conversation is a file of lines.
 */
export interface ExternalTranscripts extends Partial<ConversationFormat> {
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
  title?: FoldFactory<string | null>
  /** Raise it when `observe` reads more than before: transcripts are then read anew. */
  observationVersion?: number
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
  /** A number that grows with the transcript; -1 when there is none. */
  lastStep: number
  failure: string | null
  /** Milliseconds. */
  failureAt: number | null
  data?: unknown
  store?: string
  /** The failure has no time: it is that of the latest turn, whenever that was. */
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
  /** Tells the fold that the transcript's beginning is over, so that the value is complete. */
  finishPrefix?(): void
}

export interface FoldFactory<Value> {
  create(): TranscriptFold<Value>
  /** Null for a state that is not this fold's. */
  fromState(state: unknown): TranscriptFold<Value> | null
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
  /** What is known of compressed transcripts, so that they needn't be unpacked again. */
  links?: RolloutLinkCache
  /** With false, the parents' transcripts aren't read for `spawnedAt` and `parentCallId`. */
  spawns?: boolean
}

export interface SubagentTranscript {
  filePath: string
  runKey: string
  type?: string
  parentCallId?: string
  parentRunKey?: string
  /** A prefix that keeps its tool calls apart from those of other threads. */
  callKeyPrefix?: string
  /** When it was spawned, in milliseconds. */
  spawnedAt?: number
}

/** The tool call that asked. `at` is in milliseconds. */
export type AskedToolCall = { toolCallId: string } | { toolName: string; toolInput: unknown; at: number }
