/*
 * Creates the tables of approvals and of grants, whose session, task and approval ids have no
 * foreign keys, so SQLite accepts ids without a row.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * A unique index treats NULLs as distinct, so `coalesce` makes two grants without a session
 * collide when scope and kind match. Severity is outside that key.
 */
export const approvalMigrations: SqliteMigration[] = [
  {
    name: 'approvals-create',
    sql: `CREATE TABLE approvals (
      id TEXT PRIMARY KEY NOT NULL,
      requester_session_id TEXT NOT NULL,
      requester_task_id TEXT,
      kind TEXT NOT NULL,
      args TEXT NOT NULL,
      preconditions TEXT NOT NULL,
      facts TEXT NOT NULL,
      summary TEXT NOT NULL,
      status TEXT NOT NULL,
      reason TEXT,
      created_at TEXT NOT NULL,
      resolved_at TEXT
    ) STRICT;
    CREATE INDEX approvals_by_status ON approvals (status, created_at);

    CREATE TABLE approval_grants (
      id TEXT PRIMARY KEY NOT NULL,
      scope TEXT NOT NULL,
      session_id TEXT,
      kind TEXT NOT NULL,
      severity TEXT NOT NULL,
      created_at TEXT NOT NULL,
      created_from_approval_id TEXT,
      created_from_session_id TEXT,
      use_count INTEGER NOT NULL DEFAULT 0,
      last_used_at TEXT
    ) STRICT;
    CREATE UNIQUE INDEX approval_grants_by_kind ON approval_grants (scope, coalesce(session_id, ''), kind);`,
  },
]
