/*
 * Creates the settings table, one text value per unique text key, then renames three keys; where
 * the new key already has a row, that row wins and the old one stays.
 */
import type { SqliteMigration } from '../sqlite.ts'

export const settingsMigrations: SqliteMigration[] = [
  {
    name: 'settings-create',
    sql: `CREATE TABLE settings (key TEXT PRIMARY KEY NOT NULL, value TEXT NOT NULL) STRICT`,
  },
  {
    name: 'settings-root-keys',
    sql: [
      ['repos.defaultRoot', 'defaultRepositoriesRoot'],
      ['worktrees.defaultRoot', 'defaultWorktreeRoot'],
      ['tasks.defaultRoot', 'defaultTasksRoot'],
    ]
      .map(([before, now]) => `UPDATE OR IGNORE settings SET key = '${now}' WHERE key = '${before}'`)
      .join(';'),
  },
]
