import type { TaskParts } from './task-parts.ts'

type SessionParts = Pick<TaskParts, 'agent' | 'db'>

/** Conversations that run outside of Orvane are not ours to end. */
function partitionSessions({ agent, db }: SessionParts, taskId: string) {
  const ids = db.getSessionsForTask(taskId).map(({ id }) => id)
  const { own = [], external = [] } = Object.groupBy(ids, (id) =>
    agent.findSessionRecord(id)?.external ? 'external' : 'own',
  )
  return { own, external }
}

/** Ends the task's agents and keeps their sessions. Waits for all of them, then fails when one may still run. */
export async function terminateTaskSessions(parts: SessionParts, taskId: string): Promise<void> {
  const ends = partitionSessions(parts, taskId).own.map((id) => parts.agent.terminate(id))
  await Promise.allSettled(ends)
  await Promise.all(ends)
}

/** Call it when all of them have ended, or a task that stays would lose some of its conversations. */
export async function deleteTaskSessions(parts: SessionParts, taskId: string): Promise<void> {
  const { own, external } = partitionSessions(parts, taskId)
  for (const id of external) parts.db.updateSessionMetadata(id, { taskId: null })
  await Promise.all(own.map((id) => parts.agent.deleteSession(id)))
}
