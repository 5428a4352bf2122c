import type { SqliteValue } from '#backend/storage/sqlite.ts'

/** The rows of the insights; each member is a column. Times and durations are milliseconds; flags are 0 and 1. */

export interface UsageColumns {
  input_tokens: number | null
  output_tokens: number | null
  thought_tokens: number | null
  cache_read_tokens: number | null
  cache_write_tokens: number | null
}

export interface ModelColumns {
  model_family: string | null
  model_version: string | null
  model_variant: string | null
}

export interface SessionRow {
  session_id: string
  task_id: string | null
  started_at: number | null
  /**
   * When the session was created. Turns from before happened in another session. Null for rows of an earlier version.
   */
  created_at: number | null
  adapter_id: string
  repo_id: string | null
  strategy: string | null
  /** How the session came to be; null when a person started it. */
  origin: string | null
  /** The source from which the session was read. */
  source: string | null
}

/**
 * Columns of a session by which all of its rows are grouped and filtered: when one changes, all rows count as changed.
 */
export const identityColumns = ['task_id', 'adapter_id', 'repo_id', 'strategy', 'origin'] as const

export interface TurnRow extends UsageColumns, ModelColumns {
  turn_key: number
  prompt_id: string | null
  started_at: number | null
  ended_at: number | null
  duration_ms: number | null
  /** When the agent worked, as a JSON list of times from and to. Null: from the start to the end of the turn. */
  intervals: string | null
  stop_reason: string | null
  /** `implicit`: the end was inferred rather than seen. */
  end_kind: 'complete' | 'implicit' | null
  steers: number
  rewound_at: number | null
  prompt_origin: string
  prompt_chars: number | null
  idle_before_ms: number | null
  /** How the previous turn ended. */
  follows: string | null
  model_id: string | null
  model_reported: string | null
  model_selected: string | null
  model_source: 'reported' | 'selected' | 'session_setting' | null
  mode_id: string | null
  effort: string | null
  account_id: string | null
  approx: 0 | 1
  usage_scope: string | null
  usage_source: 'transcript' | 'acp' | null
  cost_amount: number | null
  cost_currency: string | null
  context_used_start: number | null
  context_used_end: number | null
  context_size: number | null
  tool_calls: number
  tool_failures: number
  /** How long the turn waited for the person. */
  blocked_ms: number
  compactions: number
}

/** Members of rows that belong to a turn. The turn is named by its key; null when it isn't known. */
interface OfTurn {
  turn_key: number | null
}

export interface ToolCallRow extends OfTurn {
  at: number | null
  call_key: string
  subject: string | null
  kind: string
  status: string | null
  asked: 0 | 1
  in_subagent: 0 | 1
  path_key: string | null
  result_chars: number | null
}

export interface BlockRow extends OfTurn {
  block_key: string
  kind: BlockKind
  asked_at: number | null
  seen_at: number | null
  answered_at: number | null
  outcome: string | null
  subject: string | null
  answered_by: string | null
  shape: number | null
  shape_parts: number | null
  reason_kind: string | null
  suggested_rules: number | null
}

/** What an agent waits for the person with. */
export type BlockKind = 'permission' | 'plan' | 'question'

export interface ModelRequestRow extends OfTurn, UsageColumns {
  at: number | null
  request_key: string
  is_subagent: 0 | 1
  run_key: string | null
  parent_call_key: string | null
  /** The keys of the tool calls that the request issued, as a JSON list. */
  call_keys: string
}

export interface EventRow extends OfTurn {
  at: number | null
  kind: EventKind
  name: string | null
  value: number | null
  outcome: string | null
}

/**
 * `compaction`: the value is the context before it, the outcome who began it. `context_load`: the name is the
 * category, the value its characters, the outcome the phase. `command`: the name is that of a slash command.
 */
export type EventKind = 'compaction' | 'context_load' | 'command' | 'error' | 'turn_retry' | 'account_move'

export interface SubagentRunRow extends OfTurn, UsageColumns, ModelColumns {
  run_key: string
  approx: 0 | 1
  parent_run_key: string | null
  subagent_type: string | null
  model_reported: string | null
  started_at: number | null
  ended_at: number | null
  active_ms: number | null
  /** When the sub-agent worked, as in `TurnRow`. */
  intervals: string | null
  requests: number | null
  tool_calls: number | null
}

/** All rows of a session, or those of its turns from some turn on. */
export interface SessionSummary {
  session: SessionRow
  turns: TurnRow[]
  toolCalls: ToolCallRow[]
  blocks: BlockRow[]
  requests: ModelRequestRow[]
  events: EventRow[]
  runs: SubagentRunRow[]
}

export interface TaskRow extends UsageColumns {
  task_id: string
  repo_id: string | null
  adapter_id: string | null
  created_at: number | null
  first_turn_at: number | null
  closed_at: number | null
  sessions: number
  turns: number
  agent_ms: number | null
  cost_amount: number | null
  cost_currency: string | null
  approx: 0 | 1
}

export interface TaskRelationRow {
  task_id: string
  parent_task_id: string | null
  created_from_task_id: string | null
  relation: string | null
  created_by_session_id: string | null
}

/** How often a session ran a command, or a command with a word after it. */
export interface WordCount {
  /** A program, or a program and its first word. */
  prefix: string
  /** The counted word after the prefix; empty for the prefix itself. */
  word: string
  calls: number
  lastAt: number
}

type Columns = Record<string, SqliteValue>

/** A statement that writes one row, and its values. The names of the members must be those of the columns. */
export function insertion(table: string, row: object, verb = 'INSERT'): [sql: string, values: SqliteValue[]] {
  const columns = Object.keys(row)
  const places = columns.map(() => '?').join(', ')
  return [`${verb} INTO ${table} (${columns.join(', ')}) VALUES (${places})`, Object.values(row as Columns)]
}
