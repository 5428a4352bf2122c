import { z } from 'zod'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { noTask, unknownTask } from '../server/refusals.ts'
import { parseToolId } from '../text/tool-ids.ts'

export const taskIdArgument = z.string().optional().describe('The task (task:…). Default: your own.')

/** The raw id of the task that a call is about. A task that does not exist is refused. */
export function resolveTaskId(
  db: Pick<AppDatabase, 'getSessionMetadata' | 'getTaskName'>,
  callerSessionId: string,
  argument?: string,
): string {
  const taskId =
    argument === undefined
      ? db.getSessionMetadata(callerSessionId)?.taskId
      : parseToolId(argument, 'task', 'taskId').raw
  if (!taskId) throw noTask()
  if (db.getTaskName(taskId) === undefined) throw unknownTask(taskId)
  return taskId
}
