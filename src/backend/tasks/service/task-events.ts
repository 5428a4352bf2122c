import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { toTaskSummary } from './task-summary.ts'

/** With more changed tasks than this, all tasks are read at once, which is cheaper than reading each. */
const bulkThreshold = 100

/** Announces committed changes of tasks. Answers a function that ends this. */
export function installTaskEvents(db: AppDatabase, events: BackendEventEmitter): () => void {
  db.setTaskRowChangeListener((taskIds) => announceTaskRows(events, db, taskIds))
  db.setMovedIssueFoldListener((taskIds) => {
    for (const taskId of taskIds) events.emit('task-resources-changed', { taskId })
  })
  const stop = listen(events, { 'task-resources-changed': ({ taskId }) => db.noteTaskResourcesAnnounced(taskId) })
  return () => {
    db.setTaskRowChangeListener(null)
    db.setMovedIssueFoldListener(null)
    stop()
  }
}

/**
 * Announces tasks, or the whole list when one is gone: pages merge rows by id, so only the complete list tells them
 * that.
 */
export function announceTaskRows(events: BackendEventEmitter, db: AppDatabase, taskIds: readonly string[]): void {
  const ids = new Set(taskIds)
  if (ids.size === 0) return
  const changed = readRows(db, [...ids])
  if (changed.length === ids.size) return void events.emit('task-rows-changed', changed)
  const current = db.listCurrentTaskSummaries().map(toTaskSummary)
  const listed = new Set(current.map(({ id }) => id))
  // Of many that are archived at once, the list has only the last.
  const unlisted = changed.filter(({ id }) => !listed.has(id))
  if (unlisted.length > 0) events.emit('task-rows-changed', unlisted)
  events.emit('tasks-changed', current)
}

function readRows(db: AppDatabase, ids: string[]): TaskSummary[] {
  if (ids.length > bulkThreshold) return db.getTaskSummaries(ids).map(toTaskSummary)
  return ids.flatMap((id) => {
    const task = db.getTaskSummary(id)
    return task ? [toTaskSummary(task)] : []
  })
}
