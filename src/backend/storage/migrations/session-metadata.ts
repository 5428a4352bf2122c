/*
 * Creates the main table of sessions, then adds columns and cleans up labels that were stored
 * earlier. Other families build on this table: deleting a row here fires their triggers and
 * cascades, which remove companions, drafts and relationships.
 */
import type { SqliteMigration } from '../sqlite.ts'
import { dropItemIds } from './item-ids.ts'

/**
 * Labels can't be NULL, so a label that starts with the context's tag is emptied to ''. The last
 * migration cuts at the first id: 'Fix login [comment:3f' has the match at position 10, so the
 * first 9 characters remain, 'Fix login'. It needs at least one hex digit after the colon, and
 * leaves `custom_label` alone. `stopped_by_user` needs its default, since SQLite can't add a NOT
 * NULL column without one; existing sessions get 0. The index by conversation isn't unique, so
 * several sessions may share a handle, as those with the default '' do.
 */
export const sessionMetadataMigrations: SqliteMigration[] = [
  {
    name: 'session-metadata-create',
    sql: `CREATE TABLE session_metadata (
      id TEXT PRIMARY KEY NOT NULL,
      adapter_id TEXT NOT NULL,
      account_id TEXT,
      account_unknown INTEGER NOT NULL DEFAULT 0,
      strategy TEXT,
      task_id TEXT,
      repo_id TEXT NOT NULL DEFAULT '',
      worktree_id TEXT NOT NULL DEFAULT '',
      worktree_path TEXT NOT NULL DEFAULT '',
      home_path TEXT,
      scope TEXT,

      label TEXT NOT NULL DEFAULT '',
      custom_label TEXT,
      created_at TEXT NOT NULL,
      last_active_at TEXT NOT NULL,
      last_sent_at TEXT,
      last_received_at TEXT,
      slept_at TEXT,
      stopped_at TEXT,
      archived INTEGER NOT NULL DEFAULT 0,
      archived_at TEXT,

      resume_handle TEXT NOT NULL DEFAULT '',
      platform_session_id TEXT,
      prior_platform_ids TEXT,
      conversation_scope TEXT,
      resume_source TEXT,
      fork_pending INTEGER NOT NULL DEFAULT 0,
      has_messages INTEGER NOT NULL DEFAULT 0,
      strategy_switch_from TEXT,
      terminal_id TEXT,
      host_started INTEGER,

      last_state TEXT,
      unseen INTEGER NOT NULL DEFAULT 0,
      last_terminal_error TEXT,
      unconfirmed_process TEXT,

      overrides TEXT,
      preset TEXT,
      origin TEXT,
      source_session_id TEXT,
      task_context INTEGER,
      context_notified_items TEXT,
      resources_notified_fingerprint TEXT,
      resources_notified_sections TEXT,
      touched_worktree_ids TEXT,

      inbox_told_through INTEGER,
      inbox_wakes_paused_at TEXT,
      inbox_relay TEXT,
      limit_cutoff TEXT,
      limit_outcome TEXT,
      last_account_move TEXT,
      turn_retry TEXT
    ) STRICT;
    CREATE INDEX session_metadata_by_task ON session_metadata (task_id);
    CREATE INDEX session_metadata_by_repo ON session_metadata (repo_id);
    CREATE INDEX session_metadata_by_conversation ON session_metadata (adapter_id, resume_handle);`,
  },
  {
    // Codex calls a conversation by the beginning of its first prompt, where the context that Orvane adds once stood.
    name: 'session-metadata-drop-context-labels',
    sql: `UPDATE session_metadata SET label = '' WHERE label GLOB '<orvane-*'`,
  },
  {
    name: 'session-metadata-stopped-by-user',
    sql: 'ALTER TABLE session_metadata ADD COLUMN stopped_by_user INTEGER NOT NULL DEFAULT 0',
  },
  {
    name: 'session-metadata-allowances',
    sql: 'ALTER TABLE session_metadata ADD COLUMN allowances TEXT',
  },
  {
    name: 'session-metadata-drop-comment-ids',
    sql: dropItemIds('session_metadata', 'label'),
  },
]
