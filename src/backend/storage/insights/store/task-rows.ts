import { isDeepStrictEqual } from 'node:util'
import type { InsightsDatabase } from '../database/insights-database.ts'
import type { InsightsChangeListener } from './changes.ts'
import { insertion, type TaskRelationRow, type TaskRow } from './rows.ts'

/** Metrics that are computed from the summaries of tasks alone. */
export const taskMetricIds = [
  'task_funnel',
  'task_turns',
  'task_agent_ms',
  'task_tokens',
  'task_cost',
  'task_duration_ms',
]

export interface TaskRowStore {
  upsertTask(row: TaskRow): void
  /** Stores the relations of some tasks. Those of all other tasks stay as they are. */
  replaceTaskRelations(rows: TaskRelationRow[], isTask: (taskId: string) => boolean): void
  /** Deletes the relations of tasks that nothing in the insights refers to any more. */
  pruneTaskRelations(): void
}

export function createTaskRowStore(database: InsightsDatabase, onChange: InsightsChangeListener): TaskRowStore {
  return {
    upsertTask(row) {
      const stored = database.get<{ closedAt: number | null }>(
        'SELECT closed_at AS closedAt FROM tasks WHERE task_id = ?',
        [row.task_id],
      )
      database.run(...insertion('tasks', row, 'INSERT OR REPLACE'))
      // Tasks count at the time of their closing; one that is open counts at 0, which no range of interest holds.
      const closings = [stored ? stored.closedAt : row.closed_at, row.closed_at].map((time) => time ?? 0)
      onChange({ kind: 'rows', from: Math.min(...closings), to: Math.max(...closings) + 1, metrics: taskMetricIds })
    },

    replaceTaskRelations(rows, isTask) {
      const changed = database.transaction(() => {
        const ids = JSON.stringify(rows.map((row) => row.task_id))
        const found = database.all<TaskRelationRow>(
          'SELECT * FROM task_relations WHERE task_id IN (SELECT value FROM json_each(?))',
          [ids],
        )
        const stored = new Map(found.map((row) => [row.task_id, { ...row }]))
        const next = rows.map((row) => [row.task_id, merge(row, stored.get(row.task_id), isTask)] as const)
        const changes = next.filter(([id, row]) => !isDeepStrictEqual(row, stored.get(id) ?? null))
        for (const [id, row] of changes) {
          if (row) database.run(...insertion('task_relations', row, 'INSERT OR REPLACE'))
          else database.run('DELETE FROM task_relations WHERE task_id = ?', [id])
        }
        return changes.length > 0
      })
      if (changed) onChange({ kind: 'task-role' })
    },

    pruneTaskRelations() {
      const { changes } = database.run(`
        WITH RECURSIVE reached (task_id) AS (
          SELECT task_id FROM task_relations
          WHERE task_id IN (SELECT task_id FROM sessions) OR task_id IN (SELECT task_id FROM tasks)
            OR created_by_session_id IN (SELECT session_id FROM sessions)
          UNION
          SELECT origin.task_id FROM reached JOIN task_relations AS row USING (task_id)
          JOIN task_relations AS origin ON origin.task_id IN (row.parent_task_id, row.created_from_task_id)
        )
        DELETE FROM task_relations WHERE task_id NOT IN (SELECT task_id FROM reached)`)
      if (changes > 0) onChange({ kind: 'task-role' })
    },
  }
}

/**
 * Joins the new relation of a task with the stored one, so that a parent stays known after it was deleted. Null for a
 * task without any relation.
 */
function merge(
  row: TaskRelationRow,
  stored: TaskRelationRow | undefined,
  isTask: (taskId: string) => boolean,
): TaskRelationRow | null {
  const storedParent = stored?.parent_task_id ?? null
  const parent = row.parent_task_id ?? (storedParent !== null && isTask(storedParent) ? null : storedParent)
  if ((parent ?? row.created_by_session_id ?? row.created_from_task_id) === null) return null
  return {
    task_id: row.task_id,
    parent_task_id: parent,
    created_from_task_id: row.created_from_task_id ?? stored?.created_from_task_id ?? null,
    relation: row.relation ?? stored?.relation ?? null,
    created_by_session_id: row.created_by_session_id ?? stored?.created_by_session_id ?? null,
  }
}
