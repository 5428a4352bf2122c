import { z } from 'zod'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** The precondition of every request about a task: the task as the person saw it. */
export const targetStatusSchema = z.object({ id: z.string(), status: z.string() })
export type TargetStatus = z.infer<typeof targetStatusSchema>

/** What has become of the task since the person was asked. Null when nothing has changed. */
export function checkTask(
  db: Pick<AppDatabase, 'getTaskSummary'>,
  { id, status: before }: TargetStatus,
): string | null {
  const status = db.getTaskSummary(id)?.status
  if (!status) return 'The task no longer exists.'
  if (status === before) return null
  if (status === 'archived') return 'The task was archived since you asked.'
  if (before === 'archived') return 'The task was restored since you asked.'
  return status === 'on-hold'
    ? 'The task was set aside since you asked.'
    : 'The task was taken up again since you asked.'
}
