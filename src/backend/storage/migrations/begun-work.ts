import type { SqliteMigration } from '../sqlite.ts'

export const begunWorkMigrations: SqliteMigration[] = [
  {
    name: 'begun-work-create',
    // It may go on when the task that it was for is gone.
    sql: `CREATE TABLE begun_work (
      id TEXT PRIMARY KEY NOT NULL,
      kind TEXT NOT NULL,
      details TEXT NOT NULL,
      begun_at TEXT NOT NULL
    ) STRICT;`,
  },
]
