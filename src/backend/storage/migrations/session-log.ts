import type { SqliteMigration } from '../sqlite.ts'

export const sessionLogMigrations: SqliteMigration[] = [
  {
    name: 'session-log-create',
    // Row ids never return after a deletion: readers remember how far they read by them.
    // The descriptors stand apart from the updates: a reader of a long log scans them without touching the large texts.
    sql: `CREATE TABLE session_updates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      session_id TEXT NOT NULL,
      at TEXT NOT NULL,
      update_json TEXT NOT NULL
    ) STRICT;
    CREATE INDEX session_updates_by_session ON session_updates (session_id, id);

    CREATE TABLE session_update_index (
      session_id TEXT NOT NULL,
      row_id INTEGER NOT NULL,
      bytes INTEGER NOT NULL,
      cut INTEGER NOT NULL,
      refs TEXT NOT NULL,
      PRIMARY KEY (session_id, row_id)
    ) STRICT, WITHOUT ROWID;

    CREATE TABLE session_logs (
      session_id TEXT PRIMARY KEY NOT NULL,
      log_id TEXT,
      indexed_row_id INTEGER NOT NULL DEFAULT 0,
      index_context TEXT
    ) STRICT, WITHOUT ROWID;`,
  },
  {
    name: 'session-log-describe-anew',
    // What Claude Code marked as a helper's words was described as the agent's own. Each log is described again when it is shown.
    sql: 'UPDATE session_logs SET index_context = NULL',
  },
]
