/*
 * Defines the SQLite schema of the insights as a list of named SQL steps, where later steps build
 * on earlier ones. The first creates the tables and their indexes; the second drops and rebuilds
 * four of those indexes, so it fails on a database where the first hasn't run. The third adds
 * nullable columns without a default, so rows written before it read null there. Every table is
 * STRICT, so SQLite refuses a value that can't be converted to its column's type. No table
 * declares a foreign key: rows refer to sessions, turns and tasks by plain ids, and deleting one
 * leaves its dependants in place.
 */
import type { SqliteMigration } from '#backend/storage/sqlite.ts'

/**
 * Shared by `turns`, `model_requests`, `subagent_runs` and `tasks`, so that token counts have the
 * same names and types at each level. The columns are nullable, which keeps an unknown count apart
 * from a count of 0. The text ends without a comma, and each place that inserts it adds one,
 * because more columns follow there. Changing this text only changes what CREATE TABLE makes in a
 * new database: a table that already exists keeps its columns, so a further count needs a later
 * step with ALTER TABLE for each of the four tables, as `insights-work-times` does for its
 * columns.
 */
const usageColumns = `input_tokens INTEGER, output_tokens INTEGER, thought_tokens INTEGER,
      cache_read_tokens INTEGER, cache_write_tokens INTEGER`
/**
 * Shared by `turns` and `subagent_runs`, which both also keep the model's name as reported in
 * `model_reported`. The three parts are separate nullable columns, so a query can group by family
 * without parsing a name, and a part that isn't known stays null. As with the token columns, the
 * comma after the last column belongs to the place that inserts the text, and a change here
 * doesn't reach tables that already exist.
 */
const modelColumns = 'model_family TEXT, model_version TEXT, model_variant TEXT'

/** The tables of the insights. Times are milliseconds since the epoch, and durations are milliseconds. */
export const insightsMigrations: SqliteMigration[] = [
  {
    name: 'insights-create',
    sql: `CREATE TABLE sessions (
      session_id TEXT PRIMARY KEY NOT NULL,
      task_id TEXT,
      started_at INTEGER,
      adapter_id TEXT NOT NULL,
      repo_id TEXT,
      strategy TEXT,
      origin TEXT,
      source TEXT
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX sessions_by_start ON sessions (started_at);
    CREATE INDEX sessions_by_task ON sessions (task_id);

    CREATE TABLE turns (
      id INTEGER PRIMARY KEY,
      session_id TEXT NOT NULL,
      turn_key INTEGER NOT NULL,
      prompt_id TEXT,
      started_at INTEGER,
      ended_at INTEGER,
      duration_ms INTEGER,
      stop_reason TEXT,
      end_kind TEXT,
      steers INTEGER NOT NULL DEFAULT 0,
      rewound_at INTEGER,
      prompt_origin TEXT NOT NULL DEFAULT 'user',
      prompt_chars INTEGER,
      idle_before_ms INTEGER,
      follows TEXT,
      model_id TEXT,
      model_reported TEXT,
      model_selected TEXT,
      model_source TEXT,
      ${modelColumns},
      mode_id TEXT,
      effort TEXT,
      account_id TEXT,
      approx INTEGER NOT NULL DEFAULT 0,
      ${usageColumns},
      usage_scope TEXT,
      usage_source TEXT,
      cost_amount REAL,
      cost_currency TEXT,
      context_used_start INTEGER,
      context_used_end INTEGER,
      context_size INTEGER,
      tool_calls INTEGER NOT NULL DEFAULT 0,
      tool_failures INTEGER NOT NULL DEFAULT 0,
      blocked_ms INTEGER NOT NULL DEFAULT 0,
      compactions INTEGER NOT NULL DEFAULT 0,
      UNIQUE (session_id, turn_key)
    ) STRICT;
    CREATE INDEX turns_by_start ON turns (started_at);

    CREATE TABLE tool_calls (
      id INTEGER PRIMARY KEY,
      session_id TEXT NOT NULL,
      turn_id INTEGER,
      at INTEGER,
      call_key TEXT NOT NULL,
      subject TEXT,
      kind TEXT NOT NULL,
      status TEXT,
      asked INTEGER NOT NULL DEFAULT 0,
      in_subagent INTEGER NOT NULL DEFAULT 0,
      path_key TEXT,
      result_chars INTEGER
    ) STRICT;
    CREATE INDEX tool_calls_by_session ON tool_calls (session_id);
    CREATE INDEX tool_calls_by_turn ON tool_calls (turn_id);
    CREATE INDEX tool_calls_by_time ON tool_calls (at);

    CREATE TABLE blocks (
      id INTEGER PRIMARY KEY,
      session_id TEXT NOT NULL,
      turn_id INTEGER,
      block_key TEXT NOT NULL,
      kind TEXT NOT NULL,
      asked_at INTEGER,
      seen_at INTEGER,
      answered_at INTEGER,
      outcome TEXT,
      subject TEXT,
      answered_by TEXT,
      shape INTEGER,
      shape_parts INTEGER,
      reason_kind TEXT,
      suggested_rules INTEGER
    ) STRICT;
    CREATE INDEX blocks_by_session ON blocks (session_id);
    CREATE INDEX blocks_by_turn ON blocks (turn_id);
    CREATE INDEX blocks_by_time ON blocks (asked_at);

    CREATE TABLE model_requests (
      id INTEGER PRIMARY KEY,
      session_id TEXT NOT NULL,
      turn_id INTEGER,
      at INTEGER,
      request_key TEXT NOT NULL,
      ${usageColumns},
      is_subagent INTEGER NOT NULL DEFAULT 0,
      run_key TEXT,
      parent_call_key TEXT,
      call_keys TEXT NOT NULL DEFAULT '[]'
    ) STRICT;
    CREATE INDEX model_requests_by_session ON model_requests (session_id);
    CREATE INDEX model_requests_by_turn ON model_requests (turn_id);
    CREATE INDEX model_requests_by_time ON model_requests (at);

    CREATE TABLE events (
      id INTEGER PRIMARY KEY,
      session_id TEXT NOT NULL,
      turn_id INTEGER,
      at INTEGER,
      from_file INTEGER NOT NULL DEFAULT 0,
      kind TEXT NOT NULL,
      name TEXT,
      value INTEGER,
      outcome TEXT
    ) STRICT;
    CREATE INDEX events_by_session ON events (session_id);
    CREATE INDEX events_by_turn ON events (turn_id);
    CREATE INDEX events_by_time ON events (at);

    CREATE TABLE subagent_runs (
      session_id TEXT NOT NULL,
      run_key TEXT NOT NULL,
      turn_key INTEGER,
      approx INTEGER NOT NULL DEFAULT 0,
      parent_run_key TEXT,
      subagent_type TEXT,
      model_reported TEXT,
      ${modelColumns},
      started_at INTEGER,
      ended_at INTEGER,
      active_ms INTEGER,
      ${usageColumns},
      requests INTEGER,
      tool_calls INTEGER,
      PRIMARY KEY (session_id, run_key)
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX subagent_runs_by_start ON subagent_runs (started_at);

    CREATE TABLE collect_state (
      session_id TEXT PRIMARY KEY NOT NULL,
      collected_at INTEGER NOT NULL,
      source TEXT,
      fingerprint TEXT,
      tail TEXT
    ) STRICT, WITHOUT ROWID;

    CREATE TABLE session_facts (
      id INTEGER PRIMARY KEY,
      session_id TEXT NOT NULL,
      kind TEXT NOT NULL,
      at INTEGER NOT NULL,
      value TEXT NOT NULL
    ) STRICT;
    CREATE INDEX session_facts_by_session ON session_facts (session_id, at);
    CREATE INDEX session_facts_by_time ON session_facts (at);

    CREATE TABLE tasks (
      task_id TEXT PRIMARY KEY NOT NULL,
      repo_id TEXT,
      adapter_id TEXT,
      created_at INTEGER,
      first_turn_at INTEGER,
      closed_at INTEGER,
      sessions INTEGER NOT NULL DEFAULT 0,
      turns INTEGER NOT NULL DEFAULT 0,
      agent_ms INTEGER,
      ${usageColumns},
      cost_amount REAL,
      cost_currency TEXT,
      approx INTEGER NOT NULL DEFAULT 0
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX tasks_by_closing ON tasks (closed_at);

    CREATE TABLE task_relations (
      task_id TEXT PRIMARY KEY NOT NULL,
      parent_task_id TEXT,
      created_from_task_id TEXT,
      relation TEXT,
      created_by_session_id TEXT
    ) STRICT, WITHOUT ROWID;
    CREATE INDEX task_relations_by_parent ON task_relations (parent_task_id);

    CREATE TABLE command_vocab_counts (
      session_id TEXT NOT NULL,
      prefix TEXT NOT NULL,
      word TEXT NOT NULL,
      calls INTEGER NOT NULL,
      last_at INTEGER NOT NULL,
      PRIMARY KEY (session_id, prefix, word)
    ) STRICT, WITHOUT ROWID;
    CREATE TABLE command_vocab (
      prefix TEXT NOT NULL,
      word TEXT NOT NULL,
      learned_at INTEGER NOT NULL,
      PRIMARY KEY (prefix, word)
    ) STRICT, WITHOUT ROWID;

    CREATE TABLE deleted_names (
      kind TEXT NOT NULL,
      id TEXT NOT NULL,
      name TEXT NOT NULL,
      deleted_at INTEGER NOT NULL,
      PRIMARY KEY (kind, id)
    ) STRICT, WITHOUT ROWID;

    CREATE TABLE pr_events (
      id INTEGER PRIMARY KEY,
      provider TEXT NOT NULL,
      pr_url TEXT NOT NULL,
      repo TEXT,
      pr_number INTEGER,
      task_id TEXT NOT NULL,
      repo_id TEXT,
      kind TEXT NOT NULL,
      occurred_at INTEGER,
      occurred_source TEXT NOT NULL,
      observed_at INTEGER NOT NULL,
      head_sha TEXT,
      prev_sha TEXT,
      event_key TEXT NOT NULL,
      UNIQUE (provider, pr_url, task_id, kind, event_key)
    ) STRICT;
    CREATE INDEX pr_events_by_time ON pr_events (coalesce(occurred_at, observed_at));
    CREATE INDEX pr_events_by_task ON pr_events (task_id);

    CREATE TABLE actions_fired (
      id INTEGER PRIMARY KEY,
      at INTEGER NOT NULL,
      task_id TEXT NOT NULL,
      item_kind TEXT NOT NULL,
      action TEXT NOT NULL,
      surface TEXT NOT NULL,
      agent_origin TEXT NOT NULL,
      adapter_id TEXT,
      model_id TEXT,
      mode_id TEXT
    ) STRICT;
    CREATE INDEX actions_fired_by_time ON actions_fired (at);

    CREATE TABLE rollout_links (
      path TEXT PRIMARY KEY NOT NULL,
      size INTEGER NOT NULL,
      mtime_ms REAL NOT NULL,
      thread_id TEXT,
      parent_thread_id TEXT,
      agent_type TEXT
    ) STRICT, WITHOUT ROWID;

    CREATE TABLE limit_observations (
      id INTEGER PRIMARY KEY,
      agent TEXT NOT NULL,
      account_id TEXT,
      window_kind TEXT NOT NULL,
      used_pct INTEGER NOT NULL,
      reset_at INTEGER,
      source TEXT,
      first_seen_at INTEGER NOT NULL,
      last_seen_at INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX limit_observations_by_window ON limit_observations (agent, account_id, window_kind, last_seen_at);
    CREATE TABLE limit_events (
      id INTEGER PRIMARY KEY,
      kind TEXT NOT NULL,
      agent TEXT NOT NULL,
      account_id TEXT,
      to_account_id TEXT,
      session_id TEXT,
      prompt_id TEXT,
      reason TEXT,
      at INTEGER NOT NULL
    ) STRICT;
    CREATE INDEX limit_events_by_time ON limit_events (at);

    CREATE TABLE meta (key TEXT PRIMARY KEY NOT NULL, value TEXT NOT NULL) STRICT, WITHOUT ROWID;`,
  },
  {
    name: 'insights-tails',
    sql: `${['tool_calls.at', 'model_requests.at', 'events.at', 'blocks.asked_at']
      .map((column) => column.split('.'))
      .map(
        ([table, time]) => `DROP INDEX ${table}_by_session;
      CREATE INDEX ${table}_by_session ON ${table} (session_id, turn_id, ${time});`,
      )
      .join('\n')}
    CREATE INDEX session_facts_by_kind ON session_facts (session_id, kind, at);`,
  },
  {
    name: 'insights-work-times',
    sql: `ALTER TABLE sessions ADD COLUMN created_at INTEGER;
    ALTER TABLE turns ADD COLUMN intervals TEXT;
    ALTER TABLE subagent_runs ADD COLUMN intervals TEXT;
    CREATE TABLE pauses (from_at INTEGER PRIMARY KEY, to_at INTEGER NOT NULL) STRICT;`,
  },
  {
    name: 'insights-outdated',
    sql: `CREATE INDEX collect_state_outdated ON collect_state (session_id) WHERE fingerprint = ''`,
  },
]
