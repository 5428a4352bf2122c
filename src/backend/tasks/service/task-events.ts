import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { toTaskSummary } from './task-summary.ts'

/** Above this, one read of the whole list is cheaper than one read per task. */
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

/** Pages merge rows by id, so only the whole list can tell them that a task is gone. */
export function announceTaskRows(events: BackendEventEmitter, db: AppDatabase, taskIds: readonly string[]): void {
  const ids = new Set(taskIds)
  if (ids.size === 0) return
  if (ids.size > bulkThreshold) {
    const all = db.listTaskSummaries()
    const changed = all.filter(({ id }) => ids.has(id))
    if (changed.length < ids.size) events.emit('tasks-changed', all.map(toTaskSummary))
    else events.emit('task-rows-changed', changed.map(toTaskSummary))
    return
  }
  const rows: TaskSummary[] = []
  for (const id of ids) {
    const task = db.getTaskSummary(id)
    if (!task) return void events.emit('tasks-changed', db.listTaskSummaries().map(toTaskSummary))
    rows.push(toTaskSummary(task))
  }
  events.emit('task-rows-changed', rows)
}
