/*
 * Remembers which snapshots were shared from tasks and which task was made from an imported
 * snapshot. An export keeps a copy of the task's name, so that the list can still name it once the
 * task is deleted; while the task exists, its name in `tasks` wins. Imports are a plain lookup
 * from snapshot key to task id.
 */
import { shareAccesses, type TaskShareReference } from '#common/sharing/share-link.ts'
import type { TableContext } from '../table-context.ts'
import { createRecordTable, nullable, oneOf, text } from './record-table.ts'

export interface TaskShareExport extends TaskShareReference {
  taskId: string
  /** The task's present name, or the last one that was known. */
  taskName: string
  createdAt: string
}

export interface TaskShareStore {
  /** All shared snapshots, the newest first. */
  listAllTaskShareExports(): TaskShareExport[]
  recordTaskShareExport(taskId: string, taskName: string, share: TaskShareReference): void
  removeTaskShareExport(draftId: string): boolean
  /** The task that was made from a shared snapshot. */
  getTaskShareImport(snapshotKey: string): string | undefined
  recordTaskShareImport(snapshotKey: string, taskId: string): void
}

export function createTaskSharesStore(context: TableContext): TaskShareStore {
  const { db } = context
  const shares = createRecordTable<TaskShareExport>(
    context,
    'task_share_exports',
    {
      draftId: text,
      taskId: text,
      taskName: text,
      changesetId: text,
      patchId: text,
      sha256: text,
      organizationId: nullable(text),
      access: oneOf(...shareAccesses),
      createdAt: text,
    },
    ['draftId'],
  )
  // `rowid` decides between shares with the same creation time.
  const selectAll = shares.select('ORDER BY created_at DESC, rowid DESC')
  // Fetches the names for a whole listing at once, not one for each share.
  const selectNames = db.prepare<{ id: string; name: string }>(
    'SELECT id, name FROM tasks WHERE id IN (SELECT task_id FROM task_share_exports)',
  )
  const remove = db.prepare('DELETE FROM task_share_exports WHERE draft_id = ?')
  const selectImport = db.prepare<{ taskId: string }>(
    'SELECT task_id AS taskId FROM task_share_imports WHERE snapshot_key = ?',
  )
  // Importing the same snapshot again points its key to the newer task.
  const recordImport = db.prepare(`
    INSERT INTO task_share_imports (snapshot_key, task_id) VALUES (?, ?)
    ON CONFLICT DO UPDATE SET task_id = excluded.task_id`)

  return {
    listAllTaskShareExports() {
      const names = new Map(selectNames.all().map(({ id, name }) => [id, name]))
      return selectAll.all().map((share) => ({ ...share, taskName: names.get(share.taskId) ?? share.taskName }))
    },
    // The named fields come after the spread, so they win over fields of the same name in `share`.
    recordTaskShareExport: (taskId, taskName, share) =>
      shares.save({ ...share, taskId, taskName, createdAt: new Date().toISOString() }),
    // False for a draft that has no row, so also for a second removal.
    removeTaskShareExport: (draftId) => remove.run(draftId).changes > 0,
    getTaskShareImport: (snapshotKey) => selectImport.get(snapshotKey)?.taskId,
    recordTaskShareImport: (snapshotKey, taskId) => void recordImport.run(snapshotKey, taskId),
  }
}
