import type { SqliteConnection } from '../sqlite.ts'

/** The tasks for which something is read. */
export type TaskSelection = readonly string[] | 'all'

/** Records by task id. A task without any is not in the map. */
export type PerTask<T> = Map<string, T[]>

/**
 * Reads the rows of many tasks with one statement. `sql` receives the condition that selects the tasks, or an empty
 * text, and must put the rows in order.
 */
export function createPerTaskReader<Row extends { taskId: string }>(
  db: SqliteConnection,
  taskIdColumn: string,
  sql: (condition: string) => string,
): (tasks: TaskSelection) => PerTask<Row> {
  const selectAll = db.prepare<Row>(sql(''))
  const selectSome = db.prepare<Row>(sql(`WHERE ${taskIdColumn} IN (SELECT value FROM json_each(?))`))

  return (tasks) => {
    if (tasks === 'all') return Map.groupBy(selectAll.all(), ({ taskId }) => taskId)
    if (tasks.length === 0) return new Map()
    return Map.groupBy(selectSome.all(JSON.stringify(tasks)), ({ taskId }) => taskId)
  }
}
