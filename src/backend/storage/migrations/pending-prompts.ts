/*
 * Creates the table of prompts that wait in a session's queue.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * The index reads one session's prompts in order of `position`. It is not unique, so rows may
 * share a position for a moment while a queue is renumbered one row at a time.
 */
export const pendingPromptMigrations: SqliteMigration[] = [
  {
    name: 'pending-prompts-create',
    sql: `CREATE TABLE session_pending_prompts (
      session_id TEXT NOT NULL,
      prompt_id TEXT NOT NULL,
      position INTEGER NOT NULL,
      text TEXT NOT NULL,
      attachments_json TEXT NOT NULL,
      quota_held INTEGER NOT NULL,
      quota_release_at INTEGER,
      origin_json TEXT,
      limit_resends INTEGER,
      quota_from_usage INTEGER,
      limit_continue INTEGER,
      limit_resent INTEGER,
      after_turn INTEGER,
      turn_retry INTEGER
    ) STRICT;
    CREATE INDEX session_pending_prompts_by_session ON session_pending_prompts (session_id, position);`,
  },
]
