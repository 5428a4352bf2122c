import type { SessionRecord } from '#common/session/record.ts'
import { hasUnreadReply, lastActivityAt, liveWorkOf } from '#ui/session/view/status/session-facts.ts'

/** What can be done with the sessions of some tasks at once. */
export interface TaskSessionSummary {
  unreadIds: string[]
  unreadTasks: number
  /** For each task without an unread session the one that gets the mark when the task is marked unread. */
  unreadTargetIds: string[]
  /** Agents at work that nobody has stopped yet. */
  stoppableIds: string[]
  stoppableTasks: number
}

export function summarizeTaskSessions(
  taskIds: readonly string[],
  sessions: readonly SessionRecord[],
): TaskSessionSummary {
  const wanted = new Set(taskIds)
  const own = sessions.filter(({ taskId }) => taskId !== undefined && wanted.has(taskId))
  const unread = own.filter(hasUnreadReply)
  const stoppable = own.filter((session) => liveWorkOf(session) !== null && !session.stopping)
  const idsOf = (some: readonly SessionRecord[]) => some.map(({ id }) => id)
  const tasksOf = (some: readonly SessionRecord[]) => new Set(some.map(({ taskId }) => taskId))
  const unreadTasks = tasksOf(unread)
  const byTask = Map.groupBy(own, ({ taskId }) => taskId)
  return {
    unreadIds: idsOf(unread),
    unreadTasks: unreadTasks.size,
    unreadTargetIds: taskIds
      .filter((taskId) => !unreadTasks.has(taskId))
      .flatMap((taskId) => {
        const [last] = (byTask.get(taskId) ?? []).toSorted((one, other) => lastActivityAt(other) - lastActivityAt(one))
        return last ? last.id : []
      }),
    stoppableIds: idsOf(stoppable),
    stoppableTasks: tasksOf(stoppable).size,
  }
}
