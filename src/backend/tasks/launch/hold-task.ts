import { requireTask, TaskRequestRefusal } from '../service/task-errors.ts'
import type { LaunchParts } from './launch-parts.ts'

/** Keeps the task from being archived or deleted under a start. Refuses when it is too late for that. */
export function holdForStart({ db, tasks }: Pick<LaunchParts, 'db' | 'tasks'>, taskId: string): Disposable {
  requireTask(db, taskId)
  const held = tasks.holdTask(taskId)
  if (!held) throw new TaskRequestRefusal('The task is archived. Unarchive it, or start a new task.')
  return held
}
