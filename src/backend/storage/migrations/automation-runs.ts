/*
 * Creates the table of automation runs, with indexes to find them by task or by source in order of
 * creation, and the unreported ones by state.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * The last index holds rows only while their state is 'claiming' or 'open'; SQLite uses it just
 * for queries whose condition implies that.
 */
export const automationRunMigrations: SqliteMigration[] = [
  {
    name: 'automation-runs-create',
    // A run is reported even when its task is gone, so `task_id` refers to nothing.
    sql: `CREATE TABLE automation_runs (
      run_id TEXT PRIMARY KEY NOT NULL,
      provider TEXT NOT NULL,
      source_kind TEXT,
      source_ref TEXT NOT NULL,
      trigger_id TEXT,
      task_id TEXT,
      session_id TEXT,
      launch_key TEXT,
      state TEXT NOT NULL,
      pending_verdict TEXT,
      pending_reason TEXT,
      auth_digest TEXT,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX automation_runs_by_task ON automation_runs (task_id, created_at);
    CREATE INDEX automation_runs_by_source ON automation_runs (provider, source_ref, created_at);
    CREATE INDEX automation_runs_unreported ON automation_runs (state) WHERE state IN ('claiming', 'open');`,
  },
]
