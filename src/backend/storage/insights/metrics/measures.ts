/*
 * Defines the metrics as data: each entry combines a row source with SQL fragments for its value,
 * filter and dimensions. No query runs here; `rowQuery` assembles the fragments into an inner
 * query, and the code around it reads the result under the alias `x`. Fragments therefore use the
 * aliases of their source, such as `t` for turns, `s` for sessions, `c` for the rows of other
 * tables, `r` for sub-agent runs and `k` for tasks. Column names like `v`, `clock`, `from_at`,
 * `to_at` and `gap` are fixed, because the outer queries refer to them.
 */
import type { MetricAggregation, MetricUnit } from '#common/insights/metrics.ts'
import { insights as texts } from '#contract/messages/en/insights.ts'
import {
  commandStepSplit,
  plainRows,
  rowsOfTurns,
  sessionRows,
  sourceRows,
  subagentRunRows,
  taskRows,
  tokenKindSplit,
  tokenTotal,
  turnRows,
  withTurnRows,
  type RowColumns,
  type RowSource,
  type RowSplit,
  type ValueParts,
} from './row-queries.ts'

/** What a metric measures, expressed by the rows that it counts. */
export interface Measure {
  id: string
  /**
   * The unit doesn't limit the aggregations by itself. Measures in percent have to list theirs
   * without `sum`, since adding up percentages of separate rows gives no meaningful figure.
   */
  unit: MetricUnit
  /**
   * Supplies the tables and the dimensions that measures share. `rowQuery` appends the joins of
   * the requested splits to its `from`, so a split must use the aliases that are defined there.
   */
  source: RowSource
  /**
   * Columns of a row beside those of the source, such as the amount that it counts for (`v`), or the time at which it
   * counts when that isn't its own (`clock`).
   */
  columns: RowColumns
  /**
   * A condition inside the inner query, so it uses the aliases of the source and not `x`. Rows
   * that it rejects count neither for the value nor for the coverage. It isn't applied to rows
   * that `union` adds; those need a condition of their own.
   */
  where?: string
  /** Dimensions that the source doesn't have. */
  dims?: RowColumns
  /** Dimensions that split a row into several when they are asked for. */
  splits?: Record<string, RowSplit>
  /** Dimensions with values that stand for several ones. */
  parts?: Record<string, ValueParts>
  /**
   * The order matters: `aggregationOf` takes the first entry when a request names none, and `sum`
   * when there is no list.
   */
  aggregations?: MetricAggregation[]
  /** What distinct values can be counted of, by name. */
  distinctOf?: RowColumns
  /**
   * The rows last from `from_at` to `to_at`, or during the `intervals` between them. Their time is shared out over the
   * buckets in which it lies.
   */
  spans?: true
  /** The kind that is counted unless the request names others. */
  defaultKind?: string
  /** Adds further rows to the query, which don't count when it is judged how complete the data are. */
  union?: (rowQuery: string, names: string[]) => string
  /** Says what it means when an agent gives no value at all. */
  missing?: string
  /** How complete the turns must be for this measure: `start` needs their start, and `span` also their end. */
  ofTurns?: 'start' | 'span'
}

/**
 * For values that differ from row to row, with the median as the default. Quantiles are
 * interpolated: for 10, 20, 30 and 40 the median is 25, and `p90` lies at place 2.7, which gives
 * 30 + 0.7 * 10 = 37.
 */
const spread: MetricAggregation[] = ['median', 'p90', 'max', 'sum']
/**
 * For measures whose `v` is 1, so that the sum is the number of rows. A measure that uses this
 * must also have `distinctOf`, because `aggregateGroups` takes the expression for `distinct` from
 * there, by default the first one.
 */
const counted: MetricAggregation[] = ['sum', 'distinct']
/**
 * Serves both as a dimension of the sources below and as what `distinct` counts, so grouping and
 * counting use the same expression.
 */
const ofSubject = { subject: 'c.subject' }

/**
 * A flag that is NULL falls into the ELSE branch, so a call with nothing recorded counts as `free`
 * or `main` instead of forming a group of its own.
 */
const toolCallRows = rowsOfTurns('tool_calls', 'at', {
  ...ofSubject,
  tool_kind: 'c.kind',
  status: 'c.status',
  asked: "CASE WHEN c.asked THEN 'asked' ELSE 'free' END",
  worker: "CASE WHEN c.in_subagent THEN 'subagent' ELSE 'main' END",
})
/**
 * Measures on these rows repeat `kind` among their own columns. `rowQuery` reads a dimension only
 * when the request names it, but a column of the measure named `kind` is read each time. The
 * default kind of `approvals` depends on that, as it filters on `x.kind` just when the request
 * doesn't mention it.
 */
const blockRows = rowsOfTurns('blocks', 'asked_at', {
  ...ofSubject,
  kind: 'c.kind',
  decision: 'c.outcome',
  answered_by: 'c.answered_by',
})
/**
 * As with tool calls, a request without the flag counts as one of the main agent.
 */
const requestRows = rowsOfTurns('model_requests', 'at', {
  worker: "CASE WHEN c.is_subagent THEN 'subagent' ELSE 'main' END",
})
/**
 * The table holds events of many kinds, so a measure needs a `where` on `c.kind`, or it would add
 * up unrelated events. What `name` and `outcome` mean depends on the kind; `context_load_chars`
 * reads the same two columns as `category` and `phase`.
 */
const eventRows = rowsOfTurns('events', 'at', { name: 'c.name', outcome: 'c.outcome' })
/**
 * An event whose own time is unknown counts at the time when it was observed. `pr_merge_ms` uses
 * `occurred_at` alone, so such an event is counted in `pull_requests` but yields no duration.
 */
const pullRequestRows = plainRows('pr_events', 'coalesce(c.occurred_at, c.observed_at)', {
  task: 'c.task_id',
  repo: 'c.repo_id',
  provider: 'c.provider',
  kind: 'c.kind',
})

/**
 * Reasons that `describeAdapter` gives when not a single row of an adapter has a value. When only
 * some rows lack one, it states the numbers instead.
 */
const sent = texts['dashboard.insights.coverage.tokensUnknown']
const paid = texts['dashboard.insights.coverage.costUnknown']
const filled = texts['dashboard.insights.coverage.contextUnknown']

/** Columns for the use of a skill or typed command: its name, and the plugin that it belongs to. */
const skillColumns = (name: string, how: string): RowColumns => ({
  v: '1',
  name: `CASE WHEN instr(${name}, ':') THEN substr(${name}, instr(${name}, ':') + 1) ELSE ${name} END`,
  plugin: `CASE WHEN instr(${name}, ':') THEN substr(${name}, 1, instr(${name}, ':') - 1) END`,
  how: `'${how}'`,
})
/**
 * The subject `skill:docs:review` loses its prefix and becomes `docs:review`, which gives the
 * plugin `docs` and the name `review`. Only the first colon separates, so `a:b:c` gives `a` and
 * `b:c`. Without a colon the whole text is the name and the plugin is NULL, which `dimensionKey`
 * turns into an empty text.
 */
const calledSkill = skillColumns("substr(c.subject, length('skill:') + 1)", 'tool')
/**
 * Reads the name of an event instead of the subject of a tool call, so it fits only `eventRows`.
 * `/docs:review` loses its slash and then splits in the same way, so both forms of use fall into
 * the same group.
 */
const typedSkill = skillColumns("ltrim(c.name, '/')", 'typed')

/** Splits a task into the steps that it has gone through, each a row of its own. */
const funnelSplit: RowSplit = {
  join: `JOIN (VALUES ('created'), ('prompted'), ('worked'), ('pull_request'), ('merged')) AS stages
    ON CASE stages.column1 WHEN 'created' THEN 1 WHEN 'prompted' THEN k.sessions > 0 WHEN 'worked' THEN k.turns > 0
      WHEN 'pull_request' THEN EXISTS (SELECT 1 FROM pr_events WHERE task_id = k.task_id AND kind = 'opened')
      ELSE EXISTS (SELECT 1 FROM pr_events WHERE task_id = k.task_id AND kind = 'merged') END`,
  columns: { stage: 'stages.column1' },
}

/**
 * A NULL in `v` means unknown and 0 means none: sums skip the former, and coverage counts it as a
 * row without a value. For a turn of 9000 ms with 4000 ms blocked, `agent_ms` is 5000. If that
 * difference is NULL, it is 0 when `intervals` exist and otherwise NULL. `turn_duration_ms` adds
 * the blocked time to the intervals, so sleep is left out. In `cache_read_pct`, 600 tokens read,
 * 200 input and unknown writes give 75; unknown reads give NULL. For `mcp:files/read` the server
 * is `files`; the appended slash makes `mcp:files` work too.
 */
export const measures: Measure[] = [
  // Sessions and turns
  { id: 'sessions', unit: 'count', source: sessionRows, columns: { v: '1' } },
  {
    id: 'session_turns',
    unit: 'count',
    source: sessionRows,
    columns: { v: '(SELECT count(*) FROM turns WHERE session_id = s.session_id)' },
    aggregations: spread,
  },
  {
    id: 'turns',
    unit: 'count',
    source: turnRows,
    columns: { v: '1' },
    aggregations: counted,
    distinctOf: { task: 's.task_id', session: 's.session_id', repo: 's.repo_id', model: 't.model_id' },
    ofTurns: 'start',
  },
  {
    id: 'agent_ms',
    unit: 'ms',
    source: turnRows,
    columns: {
      // Of rows from an earlier version only the length is known.
      v: 'coalesce(max(0, t.duration_ms - t.blocked_ms), iif(t.intervals IS NULL, NULL, 0))',
      from_at: 't.started_at',
      // A turn that goes on has no end.
      to_at: "coalesce(t.ended_at, t.intervals ->> '$[#-1][1]')",
      intervals: 't.intervals',
    },
    spans: true,
    ofTurns: 'span',
  },
  {
    id: 'turn_duration_ms',
    unit: 'ms',
    source: turnRows,
    columns: {
      // What was neither work nor a wait for the person was sleep.
      v: `iif(t.duration_ms IS NULL OR t.intervals IS NULL, t.duration_ms, t.blocked_ms
        + (SELECT coalesce(sum((value ->> '$[1]') - (value ->> '$[0]')), 0) FROM json_each(t.intervals)))`,
    },
    aggregations: spread,
    ofTurns: 'span',
  },
  {
    id: 'idle_ms',
    unit: 'ms',
    source: turnRows,
    columns: { v: 't.idle_before_ms', from_at: 't.started_at - t.idle_before_ms', to_at: 't.started_at' },
    dims: { follows: 't.follows' },
    spans: true,
  },
  {
    id: 'blocked_ms',
    unit: 'ms',
    source: turnRows,
    columns: { v: 't.blocked_ms' },
    aggregations: ['sum', 'p90', 'max'],
  },
  { id: 'steers', unit: 'count', source: turnRows, columns: { v: 't.steers' } },
  {
    id: 'rewound_turns',
    unit: 'count',
    source: turnRows,
    columns: { v: '1', clock: 't.rewound_at' },
    where: 't.rewound_at IS NOT NULL',
  },
  { id: 'prompt_chars', unit: 'chars', source: turnRows, columns: { v: 't.prompt_chars' }, aggregations: spread },
  {
    id: 'context_used_tokens',
    unit: 'tokens',
    source: turnRows,
    columns: { v: 't.context_used_end' },
    aggregations: ['max', 'median', 'p90'],
    missing: filled,
  },
  {
    id: 'context_fill_pct',
    unit: 'percent',
    source: turnRows,
    columns: { v: '100.0 * t.context_used_end / nullif(t.context_size, 0)' },
    aggregations: ['median', 'p90', 'max'],
    missing: filled,
  },
  {
    id: 'compactions',
    unit: 'count',
    source: eventRows,
    columns: { v: '1' },
    where: "c.kind = 'compaction'",
  },

  // Tokens and money
  {
    id: 'tokens',
    unit: 'tokens',
    source: turnRows,
    columns: { v: tokenTotal('t'), gap: `(${tokenTotal('t')}) IS NULL OR t.usage_scope = 'last_request'` },
    splits: { token_kind: tokenKindSplit('t') },
    aggregations: ['sum', 'median', 'p90', 'max'],
    missing: sent,
    ofTurns: 'start',
  },
  {
    id: 'cost',
    unit: 'money',
    source: turnRows,
    columns: { v: 't.cost_amount', currency: 't.cost_currency' },
    aggregations: ['sum', 'median', 'p90', 'max'],
    missing: paid,
    ofTurns: 'start',
  },
  {
    id: 'cache_read_pct',
    unit: 'percent',
    source: turnRows,
    columns: {
      v: `100.0 * t.cache_read_tokens
        / nullif(coalesce(t.input_tokens, 0) + t.cache_read_tokens + coalesce(t.cache_write_tokens, 0), 0)`,
    },
    aggregations: ['median', 'p90', 'max'],
    missing: sent,
  },
  { id: 'model_requests', unit: 'count', source: requestRows, columns: { v: '1' } },
  {
    id: 'request_tokens',
    unit: 'tokens',
    source: requestRows,
    columns: { v: tokenTotal('c') },
    splits: { token_kind: tokenKindSplit('c') },
    aggregations: ['sum', 'median', 'p90', 'max'],
  },

  // Tools
  {
    id: 'tool_calls',
    unit: 'count',
    source: toolCallRows,
    columns: { v: '1' },
    parts: { step: commandStepSplit('c.subject') },
    aggregations: counted,
    distinctOf: ofSubject,
  },
  {
    id: 'tool_failures',
    unit: 'count',
    source: toolCallRows,
    columns: { v: '1' },
    where: "c.status = 'failed'",
    parts: { step: commandStepSplit('c.subject') },
  },
  {
    id: 'commands',
    unit: 'count',
    source: toolCallRows,
    columns: { v: '1' },
    where: "c.subject LIKE 'execute:%'",
    parts: { step: commandStepSplit('c.subject') },
    aggregations: counted,
    distinctOf: ofSubject,
  },
  {
    id: 'mcp_calls',
    unit: 'count',
    source: toolCallRows,
    columns: { v: '1' },
    dims: { server: "substr(c.subject, 5, instr(c.subject || '/', '/') - 5)" },
    where: "c.subject LIKE 'mcp:%'",
    aggregations: counted,
    distinctOf: { subject: 'c.subject', server: "substr(c.subject, 5, instr(c.subject || '/', '/') - 5)" },
  },
  {
    id: 'skill_uses',
    unit: 'count',
    source: rowsOfTurns('tool_calls', 'at', {}),
    columns: calledSkill,
    dims: { name: calledSkill.name!, how: calledSkill.how!, plugin: calledSkill.plugin! },
    where: "c.subject LIKE 'skill:%'",
    // Typed commands are events and not tool calls, so they come from another source with their
    // own condition. Both halves get the same `names`, because UNION ALL matches columns by
    // position. ALL also keeps rows that are equal, such as two uses at the same time. Coverage is
    // judged by the tool calls alone.
    union: (rows, names) => `${rows} UNION ALL ${sourceRows(eventRows, typedSkill, names, "c.kind = 'command'")}`,
  },
  {
    id: 'file_touches',
    unit: 'count',
    source: toolCallRows,
    columns: { v: '1' },
    dims: { path: 'c.path_key' },
    where: 'c.path_key IS NOT NULL',
    aggregations: counted,
    distinctOf: { path: 'c.path_key' },
  },
  {
    id: 'tool_result_chars',
    unit: 'chars',
    source: toolCallRows,
    columns: { v: 'c.result_chars' },
    aggregations: ['sum', 'median', 'p90', 'max'],
    missing: texts['dashboard.insights.coverage.toolAnswersUnknown'],
  },

  // Waiting for the user
  {
    id: 'approvals',
    unit: 'count',
    source: blockRows,
    columns: { v: '1', kind: 'c.kind' },
    parts: { step: commandStepSplit('c.subject') },
    defaultKind: 'permission',
  },
  { id: 'waits', unit: 'count', source: blockRows, columns: { v: '1', kind: 'c.kind' } },
  {
    id: 'wait_ms',
    unit: 'ms',
    source: blockRows,
    columns: { v: 'c.answered_at - c.asked_at', from_at: 'c.asked_at', to_at: 'c.answered_at', kind: 'c.kind' },
    spans: true,
  },
  {
    id: 'wait_duration_ms',
    unit: 'ms',
    source: blockRows,
    columns: { v: 'c.answered_at - c.asked_at', kind: 'c.kind' },
    aggregations: spread,
  },

  // Sub-agents
  { id: 'subagent_runs', unit: 'count', source: subagentRunRows, columns: { v: '1' } },
  {
    id: 'subagent_ms',
    unit: 'ms',
    source: subagentRunRows,
    columns: { v: 'r.active_ms', from_at: 'r.started_at', to_at: 'r.ended_at', intervals: 'r.intervals' },
    spans: true,
  },
  {
    id: 'subagent_tokens',
    unit: 'tokens',
    source: subagentRunRows,
    columns: { v: tokenTotal('r') },
    splits: { token_kind: tokenKindSplit('r') },
    aggregations: ['sum', 'median', 'p90', 'max'],
    missing: sent,
  },
  {
    id: 'agent_runs',
    unit: 'count',
    source: subagentRunRows,
    columns: { v: '1' },
    // Starts from the same rows as `subagent_runs` and passes on `names`, so that the added rows
    // have the same columns. Because of the union, `pointSums` returns no coverage for this
    // measure; `adapterCoverageRows` finds it from the sub-agent runs alone.
    union: (rows, names) => withTurnRows(rows, names),
  },

  // Context, trouble and limits
  {
    id: 'context_load_chars',
    unit: 'chars',
    source: rowsOfTurns('events', 'at', { category: 'c.name', phase: 'c.outcome' }),
    columns: { v: 'c.value' },
    where: "c.kind = 'context_load'",
    aggregations: ['sum', 'median', 'max'],
  },
  { id: 'errors', unit: 'count', source: eventRows, columns: { v: '1' }, where: "c.kind = 'error'" },
  { id: 'turn_retries', unit: 'count', source: eventRows, columns: { v: '1' }, where: "c.kind = 'turn_retry'" },
  { id: 'account_moves', unit: 'count', source: eventRows, columns: { v: '1' }, where: "c.kind = 'account_move'" },
  {
    id: 'limit_used_pct',
    unit: 'percent',
    source: plainRows('limit_observations', 'c.last_seen_at', {
      adapter: 'c.agent',
      account: 'c.account_id',
      window: 'c.window_kind',
    }),
    columns: { v: 'c.used_pct' },
    aggregations: ['max', 'median', 'p90'],
  },
  {
    id: 'limit_events',
    unit: 'count',
    source: plainRows('limit_events', 'c.at', {
      adapter: 'c.agent',
      account: 'c.account_id',
      kind: 'c.kind',
      reason: 'c.reason',
    }),
    columns: { v: '1', kind: 'c.kind' },
  },

  // Pull requests and actions
  {
    id: 'pull_requests',
    unit: 'count',
    source: pullRequestRows,
    columns: { v: '1', kind: 'c.kind' },
    defaultKind: 'opened',
    aggregations: counted,
    distinctOf: { pull_request: 'c.pr_url' },
  },
  {
    id: 'pr_merge_ms',
    unit: 'ms',
    source: pullRequestRows,
    columns: {
      v: `c.occurred_at - (SELECT occurred_at FROM pr_events AS opened WHERE opened.provider = c.provider
        AND opened.pr_url = c.pr_url AND opened.task_id = c.task_id AND opened.kind = 'opened')`,
    },
    where: "c.kind = 'merged'",
    aggregations: spread,
  },
  {
    id: 'actions_fired',
    unit: 'count',
    source: plainRows('actions_fired', 'c.at', {
      adapter: 'c.adapter_id',
      task: 'c.task_id',
      action: 'c.action',
      item_kind: 'c.item_kind',
      surface: 'c.surface',
      agent_origin: 'c.agent_origin',
      model: 'c.model_id',
    }),
    columns: { v: '1' },
  },

  // Closed tasks
  {
    id: 'task_funnel',
    unit: 'count',
    source: taskRows,
    columns: { v: '1' },
    splits: { stage: funnelSplit },
  },
  { id: 'task_turns', unit: 'count', source: taskRows, columns: { v: 'k.turns' }, aggregations: spread },
  { id: 'task_agent_ms', unit: 'ms', source: taskRows, columns: { v: 'k.agent_ms' }, aggregations: spread },
  {
    id: 'task_tokens',
    unit: 'tokens',
    source: taskRows,
    columns: { v: tokenTotal('k') },
    splits: { token_kind: tokenKindSplit('k') },
    aggregations: spread,
    missing: sent,
  },
  {
    id: 'task_cost',
    unit: 'money',
    source: taskRows,
    columns: { v: 'k.cost_amount', currency: 'k.cost_currency' },
    aggregations: spread,
    missing: paid,
  },
  {
    id: 'task_duration_ms',
    unit: 'ms',
    source: taskRows,
    columns: { v: 'k.closed_at - coalesce(k.first_turn_at, k.created_at)' },
    aggregations: spread,
  },
]
