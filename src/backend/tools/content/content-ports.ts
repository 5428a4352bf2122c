import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { FamilyPort } from '../family/family.ts'
import { unknownTask } from '../server/refusals.ts'
import { typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'

/** What every tool gets that changes the content of a task. */
export interface ContentGround {
  db: AppDatabase
  family: Pick<FamilyPort, 'resolve'>
  approvals: Pick<ApprovalQueue, 'request'>
}

export function requireTask(db: AppDatabase, taskId: string) {
  const task = db.getTaskSummary(taskId)
  if (!task) throw unknownTask(taskId)
  return task
}

export function isInFamily({ family }: Pick<ContentGround, 'family'>, sessionId: string, taskId: string): boolean {
  const { callerTaskId, taskIds } = family.resolve(sessionId)
  return callerTaskId === taskId || taskIds.has(taskId)
}

/**
 * Refuses a task that the caller may not write to. The content of a task goes into its agents' prompts, so an agent
 * from elsewhere writes there only once the person has let it adopt the task.
 */
export function requireFamily(ground: Pick<ContentGround, 'family'>, sessionId: string, taskId: string): void {
  if (isInFamily(ground, sessionId, taskId)) return
  throw new ToolError(
    `${typedId('task', taskId)} is outside your family, so nothing was changed. Ask the user to let you adopt it with task_family_update, then call again.`,
    'outsideFamily',
  )
}
