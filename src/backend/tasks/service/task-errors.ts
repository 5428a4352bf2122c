/*
 * Gives the task service its errors for unknown tasks and refused requests, with lookups that
 * throw the first kind instead of returning undefined.
 */
import { CodedError } from '#common/server/coded-error.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TaskRecord } from '#backend/storage/tables/task-records.ts'

export class TaskNotFoundError extends CodedError {
  override name = 'TaskNotFoundError'

  /**
   * The id is also carried in `data`, so a custom message does not lose it.
   */
  constructor(taskId: string, message = `Task not found: ${taskId}`) {
    super('task_not_found', message, { kind: 'not-found', data: { taskId } })
  }
}

/**
 * Archived tasks are found too, which unarchiving relies on.
 */
export function requireTask(db: Pick<AppDatabase, 'getTaskSummary'>, taskId: string): TaskRecord {
  const task = db.getTaskSummary(taskId)
  if (!task) throw new TaskNotFoundError(taskId)
  return task
}

/**
 * Names a single missing id, even when several are missing.
 */
export function requireTasks(db: Pick<AppDatabase, 'findMissingTaskId'>, taskIds: string[]): void {
  const missing = db.findMissingTaskId(taskIds)
  if (missing !== undefined) throw new TaskNotFoundError(missing)
}

/** Refuses a request about tasks before anything is changed. The message says what to do instead. */
export class TaskRequestRefusal extends CodedError {
  override name = 'TaskRequestRefusal'

  constructor(message: string) {
    super('task_request_refused', message, { kind: 'invalid' })
  }
}
