/*
 * Creates the tables that hold unsent text, and ties each row to the session or task it belongs
 * to. Task drafts go with their task through a foreign key, editor drafts through triggers.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * `scope_id` holds a session's id or a task's id depending on `scope`, so no single foreign key
 * can cover it and one trigger for each of the two scopes deletes the rows instead. Triggers act
 * only on later deletions, which is why the second migration also clears rows whose owner is
 * already gone.
 */
export const draftMigrations: SqliteMigration[] = [
  {
    name: 'drafts-create',
    // `rev` and the times of task drafts are milliseconds.
    sql: `CREATE TABLE editor_drafts (
      scope TEXT NOT NULL,
      scope_id TEXT NOT NULL,
      field TEXT NOT NULL,
      content TEXT NOT NULL,
      updated_at TEXT NOT NULL,
      PRIMARY KEY (scope, scope_id, field)
    ) STRICT;

    CREATE TABLE task_drafts (
      task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
      draft_id TEXT NOT NULL,
      text TEXT NOT NULL,
      metadata TEXT NOT NULL,
      attachments TEXT NOT NULL,
      rev INTEGER NOT NULL,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (task_id, draft_id)
    ) STRICT;`,
  },
  {
    name: 'drafts-go-with-their-owner',
    sql: `CREATE TRIGGER editor_drafts_of_session AFTER DELETE ON session_metadata BEGIN
      DELETE FROM editor_drafts WHERE scope = 'session' AND scope_id = OLD.id;
    END;
    CREATE TRIGGER editor_drafts_of_task AFTER DELETE ON tasks BEGIN
      DELETE FROM editor_drafts WHERE scope = 'task' AND scope_id = OLD.id;
    END;
    DELETE FROM editor_drafts WHERE scope = 'session' AND scope_id NOT IN (SELECT id FROM session_metadata);
    DELETE FROM editor_drafts WHERE scope = 'task' AND scope_id NOT IN (SELECT id FROM tasks);`,
  },
]
