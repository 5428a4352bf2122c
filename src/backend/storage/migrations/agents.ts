import type { SqliteMigration } from '../sqlite.ts'

/** Tables about agent programs: what they offer, their accounts and their own transcript files. */
export const agentMigrations: SqliteMigration[] = [
  {
    name: 'agents-create',
    // An account key is the account's id, and '' for the agent's default account, so that unique keys hold for it too.
    sql: `CREATE TABLE adapter_capabilities (
      adapter_id TEXT PRIMARY KEY NOT NULL,
      available_modes TEXT NOT NULL,
      current_mode_id TEXT,
      config_options_by_model TEXT NOT NULL,
      models TEXT NOT NULL,
      last_updated_at TEXT NOT NULL,
      source TEXT NOT NULL,
      uniform_model_options INTEGER NOT NULL,
      advertises_fork INTEGER,
      advertises_steering INTEGER,
      model_catalogs TEXT NOT NULL
    ) STRICT;

    CREATE TABLE agent_defaults (
      adapter_id TEXT NOT NULL,
      account_key TEXT NOT NULL,
      repo_key TEXT NOT NULL,
      default_model_id TEXT,
      default_mode_id TEXT,
      default_config_values TEXT,
      effort_answer TEXT,
      effort_fingerprint TEXT,
      effort_identity_hash TEXT,
      effort_at TEXT,
      PRIMARY KEY (adapter_id, account_key, repo_key)
    ) STRICT;

    CREATE TABLE claude_accounts (
      id TEXT PRIMARY KEY NOT NULL,
      base_adapter_id TEXT NOT NULL,
      label TEXT NOT NULL,
      is_default INTEGER NOT NULL,
      created_at TEXT NOT NULL,
      sort_order INTEGER NOT NULL,
      history_mode TEXT NOT NULL,
      color TEXT,
      own_config_entries TEXT
    ) STRICT;
    CREATE UNIQUE INDEX claude_accounts_cli_slot ON claude_accounts (base_adapter_id) WHERE is_default = 1;

    CREATE TABLE prompt_cache_observations (
      id INTEGER PRIMARY KEY,
      adapter_id TEXT NOT NULL,
      account_id TEXT,
      request_id TEXT NOT NULL,
      gap_ms INTEGER NOT NULL,
      hit INTEGER NOT NULL,
      observed_at INTEGER NOT NULL
    ) STRICT;
    CREATE UNIQUE INDEX prompt_cache_observations_by_request
      ON prompt_cache_observations (adapter_id, coalesce(account_id, ''), request_id);
    CREATE INDEX prompt_cache_observations_by_time
      ON prompt_cache_observations (adapter_id, account_id, observed_at, id);

    CREATE TABLE launch_catalogs (
      adapter_id TEXT NOT NULL,
      account_key TEXT NOT NULL,
      binary_path TEXT NOT NULL,
      binary_identity TEXT NOT NULL,
      catalog TEXT NOT NULL,
      probed_at INTEGER NOT NULL,
      PRIMARY KEY (adapter_id, account_key)
    ) STRICT;

    CREATE TABLE mcp_session_switches (
      adapter_id TEXT NOT NULL,
      account_key TEXT NOT NULL,
      folder TEXT NOT NULL,
      server TEXT NOT NULL,
      tool TEXT NOT NULL,
      enabled INTEGER NOT NULL,
      PRIMARY KEY (adapter_id, account_key, folder, server, tool)
    ) STRICT, WITHOUT ROWID;

    CREATE TABLE mcp_sends (
      caller_session_id TEXT NOT NULL,
      send_id TEXT NOT NULL,
      target_session_id TEXT NOT NULL,
      send_as TEXT NOT NULL,
      interrupt INTEGER NOT NULL,
      digest TEXT NOT NULL,
      state TEXT NOT NULL,
      result TEXT,
      created_at INTEGER NOT NULL,
      PRIMARY KEY (caller_session_id, send_id)
    ) STRICT;
    CREATE INDEX mcp_sends_by_age ON mcp_sends (created_at);

    CREATE TABLE transcript_feed_checkpoints (
      adapter_id TEXT NOT NULL,
      platform_session_id TEXT NOT NULL,
      account_id TEXT,
      file_path TEXT NOT NULL,
      line_end INTEGER NOT NULL,
      fingerprint TEXT NOT NULL,
      state_json TEXT NOT NULL,
      updated_at TEXT NOT NULL
    ) STRICT;
    CREATE UNIQUE INDEX transcript_feed_checkpoints_by_conversation
      ON transcript_feed_checkpoints (adapter_id, platform_session_id, coalesce(account_id, ''));
    CREATE INDEX transcript_feed_checkpoints_by_age ON transcript_feed_checkpoints (updated_at);

    CREATE TABLE transcript_paths (
      adapter_id TEXT NOT NULL,
      platform_session_id TEXT NOT NULL,
      account_id TEXT,
      file_path TEXT NOT NULL
    ) STRICT;
    CREATE UNIQUE INDEX transcript_paths_by_conversation
      ON transcript_paths (adapter_id, platform_session_id, coalesce(account_id, ''));`,
  },
]
