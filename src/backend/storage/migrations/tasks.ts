/*
 * Creates the table of tasks with its indexes and two triggers, then runs the SQL that
 * `dropItemIds` builds for `name`. The triggers sit on `session_metadata`, so that table has to
 * exist before the first migration runs. They set `has_had_session` and nothing here clears it, so
 * a task keeps the mark after its session is deleted or moved away.
 */
import type { SqliteMigration } from '../sqlite.ts'
import { dropItemIds } from './item-ids.ts'

/**
 * A session that moves from no task to one also counts: `IS NOT` compares null like a value, where
 * `<>` would give null and the trigger would not fire.
 */
export const taskMigrations: SqliteMigration[] = [
  {
    name: 'tasks-create',
    // `manual_order` is an order key, a text that sorts by its code units.
    sql: `CREATE TABLE tasks (
      id TEXT PRIMARY KEY NOT NULL,
      name TEXT NOT NULL,
      prompt TEXT NOT NULL DEFAULT '',
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'active',
      hold_source TEXT,
      hold_set_at TEXT,
      hold_kind TEXT,
      hold_wake TEXT,
      hold_session_id TEXT,
      project_id TEXT,
      manual_order TEXT,
      group_id TEXT,
      folder_path TEXT,
      archive_suggestion_dismissed_at TEXT,
      archived_at TEXT,
      has_launch_session INTEGER NOT NULL DEFAULT 0,
      starred INTEGER NOT NULL DEFAULT 0,
      has_had_session INTEGER NOT NULL DEFAULT 0,
      context_content TEXT
    ) STRICT;
    CREATE INDEX tasks_by_update ON tasks (updated_at DESC, id DESC);
    CREATE INDEX tasks_by_group ON tasks (group_id) WHERE group_id IS NOT NULL;
    CREATE INDEX tasks_by_project ON tasks (project_id) WHERE project_id IS NOT NULL;

    CREATE TRIGGER tasks_note_first_session AFTER INSERT ON session_metadata WHEN NEW.task_id IS NOT NULL BEGIN
      UPDATE tasks SET has_had_session = 1 WHERE id = NEW.task_id AND has_had_session = 0;
    END;
    CREATE TRIGGER tasks_note_moved_session AFTER UPDATE OF task_id ON session_metadata
    WHEN NEW.task_id IS NOT NULL AND NEW.task_id IS NOT OLD.task_id BEGIN
      UPDATE tasks SET has_had_session = 1 WHERE id = NEW.task_id AND has_had_session = 0;
    END;`,
  },
  {
    name: 'tasks-drop-comment-ids',
    sql: dropItemIds('tasks', 'name'),
  },
]
