import type { SqliteMigration } from '../sqlite.ts'

/**
 * Tables of the repositories, folders and files that the person works with, and of the projects that group
 * repositories.
 */
export const catalogMigrations: SqliteMigration[] = [
  {
    name: 'catalog-create',
    // `path_key` is the form in which two spellings of one place are equal.
    sql: `CREATE TABLE repos (
      id TEXT PRIMARY KEY NOT NULL,
      path TEXT NOT NULL,
      path_key TEXT NOT NULL UNIQUE,
      name TEXT NOT NULL,
      custom_name TEXT,
      description TEXT,
      added_at TEXT NOT NULL,
      last_activity_at TEXT NOT NULL,
      use_count INTEGER NOT NULL DEFAULT 0,
      branch_prefix TEXT,
      aliases TEXT NOT NULL DEFAULT '[]',
      trusted INTEGER NOT NULL DEFAULT 0,
      sync_method TEXT,
      sync_push INTEGER
    ) STRICT;

    CREATE TABLE fs_resources (
      id TEXT PRIMARY KEY NOT NULL,
      kind TEXT NOT NULL,
      path TEXT NOT NULL,
      path_key TEXT NOT NULL UNIQUE,
      name TEXT NOT NULL,
      description TEXT,
      owner_task_id TEXT,
      mime_type TEXT,
      size_bytes INTEGER,
      trusted INTEGER NOT NULL DEFAULT 0,
      added_at TEXT NOT NULL,
      last_activity_at TEXT NOT NULL,
      use_count INTEGER NOT NULL DEFAULT 0
    ) STRICT;
    CREATE INDEX fs_resources_by_owner ON fs_resources (owner_task_id);

    CREATE TABLE projects (
      id TEXT PRIMARY KEY NOT NULL,
      name TEXT NOT NULL,
      created_at TEXT NOT NULL
    ) STRICT;
    CREATE TABLE project_repos (
      project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
      repo_id TEXT NOT NULL REFERENCES repos (id) ON DELETE CASCADE,
      added_at TEXT NOT NULL,
      PRIMARY KEY (project_id, repo_id)
    ) STRICT;
    CREATE INDEX project_repos_by_repo ON project_repos (repo_id);`,
  },
  {
    name: 'catalog-release-owned-resources',
    // What other tasks use of a deleted task's files stays with them. By now the task's own bindings are gone.
    sql: `CREATE TRIGGER fs_resources_release AFTER DELETE ON tasks BEGIN
      DELETE FROM fs_resources WHERE owner_task_id = OLD.id AND id NOT IN (SELECT resource_id FROM task_fs_resources);
      UPDATE fs_resources SET owner_task_id = NULL WHERE owner_task_id = OLD.id;
    END;`,
  },
  {
    name: 'catalog-identify-moved-repos',
    sql: 'ALTER TABLE repos ADD COLUMN git_dir_id TEXT;',
  },
]
