import { requireTask, TaskRequestRefusal } from '../service/task-errors.ts'
import type { LaunchParts } from './launch-parts.ts'

type HoldParts = Pick<LaunchParts, 'db' | 'tasks'>

/** Refuses to start something in a task that was archived or deleted. */
export function assertMayStartIn({ db, tasks }: HoldParts, taskId: string): void {
  requireTask(db, taskId)
  if (tasks.hasLeft(taskId)) throw new TaskRequestRefusal('The task is archived. Unarchive it, or start a new task.')
}

/**
 * Keeps the task from being archived or deleted while something is started in it. Refuses when it is too late for that.
 */
export function holdForStart(parts: HoldParts, taskId: string): Disposable {
  assertMayStartIn(parts, taskId)
  return parts.tasks.holdTask(taskId)!
}

type FollowParts = Pick<LaunchParts, 'background' | 'db' | 'tasks'> & {
  agent: Pick<LaunchParts['agent'], 'deleteSession' | 'stopTaskAgents'>
}

/**
 * Follows the start of a session in a task that may be archived or deleted meanwhile. An agent may take minutes to
 * start, and nobody should have to wait for it.
 */
export function followStart<Started extends { sessionId: string }>(
  parts: FollowParts,
  taskId: string,
  starting: Promise<Started>,
): Promise<Started> {
  const followed = starting.then(async (started) => {
    await endLateStart(parts, taskId, started.sessionId)
    return started
  })
  parts.tasks.followSessionStart(taskId, followed)
  return followed
}

/** Ends an agent that started after its task was archived or deleted, and so wasn't ended with it. */
export async function endLateStart(
  { agent, background, db }: FollowParts,
  taskId: string,
  sessionId: string,
): Promise<void> {
  if (background.aborted || db.isClosed()) return
  const task = db.getTaskSummary(taskId)
  if (!task) await agent.deleteSession(sessionId)
  else if (task.status === 'archived') await agent.stopTaskAgents([taskId])
}
