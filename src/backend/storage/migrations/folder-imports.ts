/*
 * Creates the table that remembers which task a folder location was imported into.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * A location belongs to one task at most, while a task may have several; the index finds them when
 * the task's deletion cascades.
 */
export const folderImportMigrations: SqliteMigration[] = [
  {
    name: 'task-folder-imports-create',
    sql: `CREATE TABLE task_folder_imports (
      location_key TEXT PRIMARY KEY NOT NULL,
      task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE
    ) STRICT;
    CREATE INDEX task_folder_imports_by_task ON task_folder_imports (task_id);`,
  },
]
