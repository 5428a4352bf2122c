/*
 * Adds two nullable columns to `session_source_excerpts`; rows stored before this migration hold
 * NULL in both.
 */
import type { SqliteMigration } from '../sqlite.ts'

export const branchPointMigrations: SqliteMigration[] = [
  {
    name: 'session-source-excerpts-add-branch-point',
    sql: `ALTER TABLE session_source_excerpts ADD COLUMN last_seq INTEGER;
    ALTER TABLE session_source_excerpts ADD COLUMN prefix_fingerprint TEXT;`,
  },
]
