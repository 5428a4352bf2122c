/*
 * Creates the tables for push messages: subscriptions, keys and the notices already shown.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * A remote session has one subscription at most, and an endpoint belongs to one session only.
 * Deleting the session deletes its subscription, so `remoteSessionMigrations` run earlier.
 */
export const pushMigrations: SqliteMigration[] = [
  {
    name: 'push-create',
    sql: `CREATE TABLE push_subscriptions (
      session_id TEXT PRIMARY KEY NOT NULL REFERENCES remote_sessions (session_id) ON DELETE CASCADE,
      endpoint TEXT NOT NULL UNIQUE,
      public_key TEXT NOT NULL,
      auth_secret TEXT NOT NULL,
      page_origin TEXT
    ) STRICT;
    CREATE TABLE push_keys (
      name TEXT PRIMARY KEY NOT NULL,
      secret BLOB NOT NULL
    ) STRICT;`,
  },
  {
    name: 'push-remember-shown',
    sql: `CREATE TABLE shown_notices (
      key TEXT PRIMARY KEY NOT NULL,
      kind TEXT NOT NULL,
      title TEXT NOT NULL
    ) STRICT;`,
  },
]
