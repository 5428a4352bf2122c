import type { TaskParts } from './task-parts.ts'

type SessionParts = Pick<TaskParts, 'agent' | 'db' | 'unbindExternalSessions'>

/** The sessions of a task without conversations that run outside of Orvane, which we must not end. */
function listOwnSessionIds({ agent, db }: SessionParts, taskId: string): string[] {
  const outside = new Set(agent.listTaskSessions(taskId).flatMap(({ id, external }) => (external ? id : [])))
  return db.getSessionsForTask(taskId).flatMap(({ id }) => (outside.has(id) ? [] : id))
}

/** Ends the task's agents and keeps their sessions. Waits for all of them, and then fails when one may still run. */
export async function terminateTaskSessions(parts: SessionParts, taskId: string): Promise<void> {
  const ends = listOwnSessionIds(parts, taskId).map((id) => parts.agent.terminate(id))
  await Promise.allSettled(ends)
  await Promise.all(ends)
}

/**
 * Deletes the sessions of a task. To be called when all of them have ended, because otherwise a task that stays after
 * all would lose some of its conversations.
 */
export async function deleteTaskSessions(parts: SessionParts, taskId: string): Promise<void> {
  parts.unbindExternalSessions(taskId)
  await Promise.all(listOwnSessionIds(parts, taskId).map((id) => parts.agent.deleteSession(id)))
}
