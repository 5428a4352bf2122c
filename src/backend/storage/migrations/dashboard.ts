import type { SqliteMigration } from '../sqlite.ts'

/** Tables of how the person arranges tasks: groups, views with their orders, and the stages that tasks have reached. */
export const dashboardMigrations: SqliteMigration[] = [
  {
    name: 'dashboard-create',
    // Every `order_key` sorts by its code units.
    sql: `CREATE TABLE task_groups (
      id TEXT PRIMARY KEY NOT NULL,
      name TEXT NOT NULL,
      color TEXT,
      archived INTEGER NOT NULL DEFAULT 0,
      order_key TEXT NOT NULL,
      created_at TEXT NOT NULL
    ) STRICT;
    CREATE TRIGGER task_groups_release_tasks AFTER DELETE ON task_groups BEGIN
      UPDATE tasks SET group_id = NULL WHERE group_id = OLD.id;
    END;
    CREATE TRIGGER projects_release_tasks AFTER DELETE ON projects BEGIN
      UPDATE tasks SET project_id = NULL WHERE project_id = OLD.id;
    END;

    CREATE TABLE dashboard_views (
      id TEXT PRIMARY KEY NOT NULL,
      type TEXT NOT NULL,
      name TEXT NOT NULL,
      icon TEXT,
      state TEXT NOT NULL,
      order_key TEXT NOT NULL,
      created_at TEXT NOT NULL
    ) STRICT;

    -- Starter views that were made once: one that the user deleted does not come back.
    CREATE TABLE dashboard_view_seeds (seed TEXT PRIMARY KEY NOT NULL) STRICT;

    CREATE TABLE dashboard_view_task_orders (
      view_id TEXT NOT NULL REFERENCES dashboard_views (id) ON DELETE CASCADE,
      task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
      order_key TEXT NOT NULL,
      PRIMARY KEY (view_id, task_id)
    ) STRICT;
    CREATE INDEX dashboard_view_task_orders_by_task ON dashboard_view_task_orders (task_id);

    CREATE TABLE task_stages (
      task_id TEXT PRIMARY KEY NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
      stage TEXT,
      observed INTEGER NOT NULL DEFAULT 0,
      explicit_stage TEXT,
      explicit_source TEXT,
      explicit_session_id TEXT,
      explicit_evidence TEXT,
      explicit_set_at TEXT,
      updated_at TEXT NOT NULL
    ) STRICT;`,
  },
]
