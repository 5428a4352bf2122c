import type { SqliteValue } from '#backend/storage/sqlite.ts'

/** The rows of the insights, member by column. Times and durations are milliseconds; flags are 0 and 1. */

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
  /** What it has from before this time happened elsewhere. Null for rows of an earlier version. */
  created_at: number | null
  adapter_id: string
  repo_id: string | null
  strategy: string | null
  /** How the session came to be; null when a person started it. */
  origin: string | null
  /** Where its rows were read from. */
  source: string | null
}

/** What every row of a session is grouped and filtered by: a change of these changes all of them. */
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
  /** How the turn before ended. */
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
  /** Time that the turn spent waiting on the user. */
  blocked_ms: number
  compactions: number
}

/** Rows that belong to a turn name it by its key; null when they belong to none that is known. */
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

/** What an agent waits for the user with. */
export type BlockKind = 'permission' | 'plan' | 'question'

export interface ModelRequestRow extends OfTurn, UsageColumns {
  at: number | null
  request_key: string
  is_subagent: 0 | 1
  run_key: string | null
  parent_call_key: string | null
  /** A JSON list. */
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
  /** As that of a turn. */
  intervals: string | null
  requests: number | null
  tool_calls: number | null
}

/** Everything that is known of a session, or of its turns from some turn on. */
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
  /** Empty for the prefix by itself. */
  word: string
  calls: number
  lastAt: number
}

type Columns = Record<string, SqliteValue>

/** A statement that writes one row, with its values. The names of the columns must be those of a row type. */
export function insertion(table: string, row: object, verb = 'INSERT'): [sql: string, values: SqliteValue[]] {
  const columns = Object.keys(row)
  const places = columns.map(() => '?').join(', ')
  return [`${verb} INTO ${table} (${columns.join(', ')}) VALUES (${places})`, Object.values(row as Columns)]
}
