/*
 * Creates the tables that link tasks to tasks and sessions to sessions, and those that record
 * where a task came from or who adopted it. Both link tables are built from one template, so a
 * change there alters both.
 */
import type { SqliteMigration } from '../sqlite.ts'

/**
 * The template function stands below but is hoisted, so it can be called while this list is built.
 * An adoption names exactly one adopter: with both or neither set, the two sides of the check are
 * equal and the row is refused. SQLite treats NULLs in a unique index as different, so `coalesce`
 * replaces them to make a repeated adoption collide.
 */
export const relationshipMigrations: SqliteMigration[] = [
  {
    name: 'relationships-create',
    sql: `${relationshipTable('task_relationships', 'tasks')}
    ${relationshipTable('session_relationships', 'session_metadata')}

    CREATE TABLE chat_created_tasks (
      task_id TEXT PRIMARY KEY NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
      session_id TEXT NOT NULL
    ) STRICT;
    CREATE INDEX chat_created_tasks_by_session ON chat_created_tasks (session_id);

    CREATE TABLE family_adoptions (
      id TEXT PRIMARY KEY NOT NULL,
      task_id TEXT NOT NULL REFERENCES tasks (id) ON DELETE CASCADE,
      adopter_task_id TEXT REFERENCES tasks (id) ON DELETE CASCADE,
      adopter_session_id TEXT REFERENCES session_metadata (id) ON DELETE CASCADE,
      session_id TEXT,
      added_at TEXT NOT NULL,
      CHECK ((adopter_task_id IS NULL) <> (adopter_session_id IS NULL))
    ) STRICT;
    CREATE UNIQUE INDEX family_adoptions_by_task
      ON family_adoptions (task_id, coalesce(adopter_task_id, ''), coalesce(adopter_session_id, ''));
    CREATE INDEX family_adoptions_by_adopter_task ON family_adoptions (adopter_task_id);
    CREATE INDEX family_adoptions_by_adopter_session ON family_adoptions (adopter_session_id);`,
  },
]

/** Creates a table of links between two nodes, which have at most one link, whichever of them comes first in it. */
function relationshipTable(table: string, nodes: string): string {
  // The unique index sorts the two ids first, so a link from b to a and one from a to b both give
  // (a, b) and the second is refused. It can't serve a search by one end, hence an index for each.
  return `CREATE TABLE ${table} (
      id TEXT PRIMARY KEY NOT NULL,
      from_id TEXT NOT NULL REFERENCES ${nodes} (id) ON DELETE CASCADE,
      to_id TEXT NOT NULL REFERENCES ${nodes} (id) ON DELETE CASCADE,
      kind TEXT,
      reason TEXT,
      creator_id TEXT,
      added_by TEXT NOT NULL,
      session_id TEXT,
      added_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    ) STRICT;
    CREATE UNIQUE INDEX ${table}_by_pair ON ${table} (min(from_id, to_id), max(from_id, to_id));
    CREATE INDEX ${table}_by_from ON ${table} (from_id);
    CREATE INDEX ${table}_by_to ON ${table} (to_id, kind);`
}
