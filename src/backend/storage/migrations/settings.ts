import type { SqliteMigration } from '../sqlite.ts'

export const settingsMigrations: SqliteMigration[] = [
  {
    name: 'settings-create',
    sql: `CREATE TABLE settings (key TEXT PRIMARY KEY NOT NULL, value TEXT NOT NULL) STRICT`,
  },
]
