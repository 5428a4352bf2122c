/*
 * Creates the table of processes that were started for sessions.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * Systems reuse process ids, so a leftover row must be replaced or deleted before its pid can be
 * recorded again.
 */
export const runningProcessMigrations: SqliteMigration[] = [
  {
    name: 'running-processes-create',
    sql: `CREATE TABLE running_processes (
      pid INTEGER PRIMARY KEY,
      orvane_pid INTEGER NOT NULL,
      session_id TEXT NOT NULL,
      adapter_id TEXT NOT NULL,
      started_at TEXT NOT NULL,
      terminal_id TEXT,
      boot_id TEXT,
      start_ticks INTEGER,
      start_identity TEXT
    ) STRICT;`,
  },
]
