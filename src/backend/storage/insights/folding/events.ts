import type { CommandShape } from '../commands/command-shape.ts'
import type { CommandStep } from '../commands/command-steps.ts'
import type { BlockKind } from '../store/rows.ts'
import type { Interval, Silences } from './work-times.ts'

/**
 * Something that happened in a session. All sources of sessions give these events, in the order in which they happened.
 */
export type InsightsEvent =
  | SessionEvent
  | TurnStartEvent
  | TurnEndEvent
  | SteerEvent
  | StatusEvent
  | ToolCallEvent
  | BlockEvent
  | ContextLoadEvent
  | ModelRequestEvent
  | SubagentRunEvent
  | CompactionEvent
  | CompactionMarkerEvent
  | OccurrenceEvent

/** Members that all events have. */
export interface EventBase {
  sessionId: string
  /** The sub-agent run in which it happened, named by the tool call that started it. */
  runKey?: string
  parentCallKey?: string
  /**
   * Set when the event comes from a file that tells of the whole session, even when only a part of the session was
   * read.
   */
  fromFile?: true
}

interface TimedEvent extends EventBase {
  /** When it happened, in milliseconds. */
  at: number | null
}

/**
 * Where a session's events come from. `hooks`: nothing can be read but what the hooks of the agent's program reported.
 */
export type SessionEventSource = 'log' | 'transcript' | 'hooks'

export interface SessionEvent extends TimedEvent {
  type: 'session'
  source: SessionEventSource
}

/** How many tokens were used. */
export interface TokenUsage {
  input: number
  output: number
  cacheRead: number
  cacheWrite: number
  thought?: number
}

export interface TurnStart {
  turnKey: number
  at: number | null
  promptId?: string
  /** Who sent the prompt; the user by default. */
  promptOrigin?: string
  promptChars?: number
  contextUsed?: number
  contextSize?: number
  modelId?: string
  modeId?: string
  source?: SessionEventSource
  /** The place from which the source can read the turn again. */
  position?: unknown
  /**
   * The pauses between the agent's signs of life. Absent where the source doesn't tell what the agent did within a
   * turn.
   */
  silences?: Silences
}

export interface TurnEnd {
  turnKey: number
  at: number | null
  stopReason?: string
  /** The end was inferred rather than seen. */
  implicit?: boolean
  contextUsed?: number
  contextSize?: number
  modelId?: string
  usage?: TokenUsage
}

export interface TurnStartEvent extends EventBase, TurnStart {
  type: 'turn'
  phase: 'start'
}

export interface TurnEndEvent extends EventBase, TurnEnd {
  type: 'turn'
  phase: 'end'
}

/** A prompt that was added to a running turn. */
export interface SteerEvent extends TimedEvent {
  type: 'steer'
  turnKey: number
}

/** What the agent reported about its context window and the cost of the session so far. */
export interface StatusEvent extends TimedEvent {
  type: 'status'
  value: unknown
}

export interface ToolCallEvent extends TimedEvent {
  type: 'tool_call'
  callKey: string
  kind: string
  status: string
  /** Whether the person was asked before the call ran. */
  asked: boolean
  inSubagent: boolean
  pathKey?: string
  subject?: string
  steps?: CommandStep[]
  /** The size of the result that the agent got to read. */
  resultChars?: number
  turnKey?: number
}

export interface BlockEvent extends TimedEvent {
  type: 'block'
  blockKey: string
  kind: BlockKind
  answeredAt: number | null
  outcome: string | null
  answeredBy: string | null
  subject?: string
  steps?: CommandStep[]
  shape?: CommandShape
  reasonKind?: string
  suggestedRules?: number
  turnKey?: number
}

/**
 * When something was loaded into the context. `reload`: after a compaction, before the next request. Null when it can't
 * be told.
 */
export type LoadPhase = 'start' | 'later' | 'reload' | null

export interface ContextLoadEvent extends TimedEvent {
  type: 'context_load'
  category: string
  chars: number
  phase: LoadPhase
  callKey?: string
  skill?: string
  turnKey?: number
}

export interface ModelRequestEvent extends TimedEvent {
  type: 'request'
  requestKey: string
  usage: TokenUsage
  /** The tool calls that the request issued. */
  callKeys: string[]
  turnKey?: number
}

export interface SubagentRunEvent extends EventBase {
  type: 'subagent_run'
  runKey: string
  parentRunKey?: string
  subagentType?: string
  modelId?: string
  /** When the run was asked for. */
  spawnedAt?: number
  startedAt: number | null
  endedAt: number | null
  activeMs: number | null
  /** When the sub-agent worked, unless it worked all the time. */
  intervals?: Interval[]
  usage?: TokenUsage
  requests?: number
  toolCalls?: number
}

export interface CompactionEvent extends TimedEvent {
  type: 'compaction'
  /** How many tokens were in the context before the compaction. */
  contextBefore: number | null
  /** Who began the compaction: `manual` or `auto`. */
  mode: string | null
  turnKey?: number
}

/** A second report of a compaction, which says who began it. */
export interface CompactionMarkerEvent extends TimedEvent {
  type: 'compaction_marker'
  contextBefore: number
  mode: string
}

export interface OccurrenceEvent extends TimedEvent {
  type: 'event'
  kind: 'command' | 'error' | 'turn_retry' | 'account_move'
  name: string | null
  outcome?: string
  turnKey?: number
}
