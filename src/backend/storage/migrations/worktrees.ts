import type { SqliteMigration } from '../sqlite.ts'

/**
 * Tables of where tasks work: the known worktrees, their bindings to tasks, and what must survive an interrupted
 * change.
 */
export const worktreeMigrations: SqliteMigration[] = [
  {
    name: 'worktrees-create',
    sql: `CREATE TABLE worktrees (
      id TEXT PRIMARY KEY NOT NULL,
      repo_id TEXT NOT NULL,
      path TEXT,
      branch TEXT,
      head TEXT,
      is_main INTEGER NOT NULL DEFAULT 0,
      base TEXT,
      created_by TEXT,
      session_id TEXT,
      added_at TEXT NOT NULL,
      gone_at TEXT,
      reclaimed_at TEXT,
      recreated_at TEXT
    ) STRICT;
    CREATE INDEX worktrees_by_repo ON worktrees (repo_id);

    CREATE TABLE task_worktrees (
      task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
      repo_id TEXT NOT NULL,
      worktree_id TEXT NOT NULL,
      branch TEXT,
      added_at TEXT NOT NULL,
      added_by TEXT NOT NULL DEFAULT 'user',
      session_id TEXT,
      PRIMARY KEY (task_id, worktree_id)
    ) STRICT;
    CREATE INDEX task_worktrees_by_worktree ON task_worktrees (worktree_id);

    CREATE TABLE task_planned_places (
      task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
      repo_id TEXT NOT NULL,
      config TEXT NOT NULL,
      last_error TEXT,
      last_attempt_at TEXT,
      added_at TEXT NOT NULL,
      PRIMARY KEY (task_id, repo_id)
    ) STRICT;

    CREATE TABLE pending_worktree_deletions (
      worktree_id TEXT PRIMARY KEY NOT NULL,
      repo_id TEXT NOT NULL,
      bindings TEXT NOT NULL,
      we_tombstoned INTEGER NOT NULL,
      started_at TEXT NOT NULL
    ) STRICT;

    CREATE TABLE checkout_push_baselines (
      worktree_id TEXT PRIMARY KEY NOT NULL,
      pushed_sha TEXT NOT NULL,
      pushed_log_count INTEGER,
      recorded_at TEXT NOT NULL
    ) STRICT;`,
  },
  {
    name: 'worktrees-identify-moved',
    sql: 'ALTER TABLE worktrees ADD COLUMN git_dir_id TEXT;',
  },
]
