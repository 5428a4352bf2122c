/*
 * Creates a log of wake events for each session's inbox.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * AUTOINCREMENT never gives an id out twice, so ids keep the order of insertion. One index reads a
 * session's events in that order, the other finds rows by `last_at` across sessions.
 */
export const inboxWakeEventMigrations: SqliteMigration[] = [
  {
    name: 'inbox-wake-events-create',
    sql: `CREATE TABLE inbox_wake_events (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      session_id TEXT NOT NULL,
      at TEXT NOT NULL,
      last_at TEXT NOT NULL,
      repeats INTEGER NOT NULL DEFAULT 0,
      event TEXT NOT NULL,
      detail TEXT
    ) STRICT;
    CREATE INDEX inbox_wake_events_by_session ON inbox_wake_events (session_id, id);
    CREATE INDEX inbox_wake_events_by_age ON inbox_wake_events (last_at);`,
  },
]
