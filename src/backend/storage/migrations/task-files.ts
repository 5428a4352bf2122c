import type { SqliteMigration } from '../sqlite.ts'

/** Tables of the notes, files and folders of tasks, and of the links by which tasks are shared. */
export const taskFileMigrations: SqliteMigration[] = [
  {
    name: 'task-files-create',
    sql: `CREATE TABLE task_files (
      id TEXT PRIMARY KEY NOT NULL,
      task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
      kind TEXT NOT NULL,
      title TEXT,
      filename TEXT,
      mime_type TEXT,
      size_bytes INTEGER,
      storage_key TEXT,
      content TEXT,
      path TEXT,
      origin TEXT NOT NULL,
      version INTEGER NOT NULL,
      sort_order REAL NOT NULL,
      added_by TEXT NOT NULL,
      session_id TEXT,
      added_at TEXT NOT NULL,
      updated_at TEXT NOT NULL,
      binding_state TEXT,
      binding_state_at TEXT,
      deleted_at TEXT
    ) STRICT;
    CREATE INDEX task_files_by_task ON task_files (task_id, sort_order);

    CREATE TABLE task_note_revisions (
      task_id TEXT NOT NULL,
      note_id TEXT NOT NULL REFERENCES task_files (id) ON DELETE CASCADE,
      version INTEGER NOT NULL,
      title TEXT NOT NULL,
      content TEXT NOT NULL,
      deleted INTEGER NOT NULL DEFAULT 0,
      actor_kind TEXT NOT NULL,
      actor_session_id TEXT,
      baseline INTEGER NOT NULL DEFAULT 0,
      written_at TEXT NOT NULL,
      PRIMARY KEY (note_id, version)
    ) STRICT;

    CREATE TABLE task_fs_resources (
      task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
      resource_id TEXT NOT NULL REFERENCES fs_resources (id) ON DELETE CASCADE,
      added_at TEXT NOT NULL,
      binding_state TEXT,
      binding_state_at TEXT,
      PRIMARY KEY (task_id, resource_id)
    ) STRICT;
    CREATE INDEX task_fs_resources_by_resource ON task_fs_resources (resource_id);

    -- A share stays listed, and can be revoked, after its task is gone.
    CREATE TABLE task_share_exports (
      draft_id TEXT PRIMARY KEY NOT NULL,
      task_id TEXT NOT NULL,
      task_name TEXT NOT NULL,
      changeset_id TEXT NOT NULL,
      patch_id TEXT NOT NULL,
      sha256 TEXT NOT NULL,
      organization_id TEXT,
      access TEXT NOT NULL,
      created_at TEXT NOT NULL
    ) STRICT;

    CREATE TABLE task_share_imports (
      snapshot_key TEXT PRIMARY KEY NOT NULL,
      task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE
    ) STRICT;
    CREATE INDEX task_share_imports_by_task ON task_share_imports (task_id);`,
  },
]
