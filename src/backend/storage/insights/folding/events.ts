import type { CommandShape } from '../commands/command-shape.ts'
import type { CommandStep } from '../commands/command-steps.ts'
import type { BlockKind } from '../store/rows.ts'
import type { Interval, Silences } from './work-times.ts'

/** What a session did, in the order in which it was read. Every source of sessions tells it in these terms. */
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

/** What all events of one reader share. */
export interface EventBase {
  sessionId: string
  /** The sub-agent run that it happened in, and the tool call that started the run. */
  runKey?: string
  parentCallKey?: string
  /** Read from a file of the agent's that tells of the whole session, whatever part of it was asked for. */
  fromFile?: true
}

interface TimedEvent extends EventBase {
  /** Milliseconds. */
  at: number | null
}

/** `hooks`: there is nothing to read but what the hooks of the agent's program reported. */
export type SessionEventSource = 'log' | 'transcript' | 'hooks'

export interface SessionEvent extends TimedEvent {
  type: 'session'
  source: SessionEventSource
}

/** Token counts. */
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
  /** From where its source can read the turn again. */
  position?: unknown
  /** When the agent gave a sign of life. Absent where its source doesn't tell what it did within a turn. */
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

/** A prompt was added to the turn that ran. */
export interface SteerEvent extends TimedEvent {
  type: 'steer'
  turnKey: number
}

/** What the agent said of its context window and of the cost of the session so far. */
export interface StatusEvent extends TimedEvent {
  type: 'status'
  value: unknown
}

export interface ToolCallEvent extends TimedEvent {
  type: 'tool_call'
  callKey: string
  kind: string
  status: string
  /** The user was asked before it ran. */
  asked: boolean
  inSubagent: boolean
  pathKey?: string
  subject?: string
  steps?: CommandStep[]
  /** The size of what it gave the agent to read. */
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

/** `reload`: after a compaction, before the next request. Null when it cannot be told. */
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
  /** When it was asked for. */
  spawnedAt?: number
  startedAt: number | null
  endedAt: number | null
  activeMs: number | null
  /** When it worked, if not all the time. */
  intervals?: Interval[]
  usage?: TokenUsage
  requests?: number
  toolCalls?: number
}

export interface CompactionEvent extends TimedEvent {
  type: 'compaction'
  /** Tokens in the context before it. */
  contextBefore: number | null
  /** `manual` or `auto`. */
  mode: string | null
  turnKey?: number
}

/** A second witness of a compaction, which knows who began it. */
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
