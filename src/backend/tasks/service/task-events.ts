import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { toTaskSummary } from './task-summary.ts'

/** Above this, one read of them all is cheaper than one read per task. */
const bulkThreshold = 100

/** Turns committed changes of tasks into events. Answers what ends it. */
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

/** Pages merge rows by id, so only the whole list that they hold can tell them that a task is gone. */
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
