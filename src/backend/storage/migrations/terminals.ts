/*
 * Creates one table for terminals and one for what is left of them after they exit. No foreign key
 * joins the two, so deleting a row of the first leaves the second as it is.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * `terminal_id` is the primary key, so a terminal has at most one exit record. `exit_code`,
 * `exit_signal` and `exit_text` may be null, while `repaint` must be there.
 */
export const terminalMigrations: SqliteMigration[] = [
  {
    name: 'terminals-create',
    // `repaint` and `exit_text` are compressed; `exited_terminals` outlives the terminal's row in `terminals`.
    sql: `CREATE TABLE terminals (
      id TEXT PRIMARY KEY NOT NULL,
      worktree_path TEXT NOT NULL,
      worktree_id TEXT,
      repo_id TEXT,
      task_id TEXT,
      label TEXT NOT NULL,
      shell TEXT,
      created_at TEXT NOT NULL,
      last_active_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX terminals_by_repo ON terminals (repo_id);

    CREATE TABLE exited_terminals (
      terminal_id TEXT PRIMARY KEY NOT NULL,
      kind TEXT NOT NULL,
      command_id TEXT,
      command_line TEXT,
      opened_by_session_id TEXT,
      install_id TEXT NOT NULL,
      cols INTEGER NOT NULL,
      rows INTEGER NOT NULL,
      exit_code INTEGER,
      exit_signal TEXT,
      stopped INTEGER NOT NULL,
      program_status TEXT,
      exited_at TEXT NOT NULL,
      alt_screen INTEGER NOT NULL,
      repaint BLOB NOT NULL,
      exit_text BLOB,
      last_active_at TEXT NOT NULL
    ) STRICT;`,
  },
]
