/*
 * Creates the tables of remote sessions and of the key that signs for them.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * The check on `id` allows only the value 1, so the key table holds one row at most. Sessions from
 * before the last migration have NULL in `for_desktops`, not 0.
 */
export const remoteSessionMigrations: SqliteMigration[] = [
  {
    name: 'remote-sessions-create',
    sql: `CREATE TABLE remote_sessions (
      session_id TEXT PRIMARY KEY NOT NULL,
      role TEXT NOT NULL,
      user_id TEXT,
      label TEXT,
      user_agent TEXT,
      ip_address TEXT,
      issued_at TEXT NOT NULL,
      expires_at TEXT NOT NULL,
      last_connected_at TEXT,
      revoked_at TEXT
    ) STRICT;`,
  },
  {
    name: 'remote-sessions-signing-key',
    sql: `CREATE TABLE remote_session_key (
      id INTEGER PRIMARY KEY CHECK (id = 1),
      signing_key BLOB NOT NULL
    ) STRICT;`,
  },
  {
    name: 'remote-sessions-for-desktops',
    sql: 'ALTER TABLE remote_sessions ADD COLUMN for_desktops INTEGER;',
  },
]
