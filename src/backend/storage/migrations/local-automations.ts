/*
 * Creates the tables for automations that are kept on this machine: their definitions, the source
 * items seen for each, and their runs. Items and runs point to their automation by `trigger_id`
 * and are deleted with it. Later migrations only add columns to the definitions.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * An item has one row for each automation, but its runs may be many, so the index by item is not
 * unique. The index of queued runs holds only rows whose status is 'queued' and stays small as
 * finished runs pile up; SQLite uses it only for queries that ask for that status. The added
 * columns allow NULL, which is what existing rows get.
 */
export const localAutomationMigrations: SqliteMigration[] = [
  {
    name: 'local-automations-create',
    sql: `CREATE TABLE local_automations (
      id TEXT PRIMARY KEY NOT NULL,
      definition TEXT NOT NULL,
      enabled INTEGER NOT NULL,
      due_at TEXT,
      known_since TEXT,
      last_run TEXT,
      last_run_status TEXT,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    ) STRICT;
    CREATE TABLE local_automation_items (
      trigger_id TEXT NOT NULL REFERENCES local_automations (id) ON DELETE CASCADE,
      source_ref TEXT NOT NULL,
      changed_at TEXT NOT NULL,
      PRIMARY KEY (trigger_id, source_ref)
    ) STRICT;
    CREATE TABLE local_automation_runs (
      id TEXT PRIMARY KEY NOT NULL,
      trigger_id TEXT NOT NULL REFERENCES local_automations (id) ON DELETE CASCADE,
      provider TEXT NOT NULL,
      action_id TEXT,
      status TEXT NOT NULL,
      source_kind TEXT NOT NULL,
      source_ref TEXT NOT NULL,
      source_url TEXT,
      source_event_at TEXT NOT NULL,
      machine_id TEXT,
      failure_reason TEXT,
      created_at TEXT NOT NULL,
      claimed_at TEXT,
      finished_at TEXT
    ) STRICT;
    CREATE INDEX local_automation_runs_by_item ON local_automation_runs (trigger_id, source_ref);
    CREATE INDEX local_automation_runs_queued ON local_automation_runs (status) WHERE status = 'queued';`,
  },
  {
    name: 'local-automations-last-run-error',
    sql: 'ALTER TABLE local_automations ADD COLUMN last_run_error TEXT;',
  },
  {
    name: 'local-automations-asked-at',
    sql: 'ALTER TABLE local_automations ADD COLUMN asked_at TEXT;',
  },
]
