/*
 * Turns the sessions that a removal would keep or delete into the counts and task list that the
 * user is asked to agree to.
 */
import type { AccountRemovalSummary } from '#common/agents/accounts.ts'
import type { AccountRemovalImpact } from '#common/session/session-requests.ts'

export function summariseRemoval(
  { keep, purge }: AccountRemovalImpact,
  taskNameOf: (taskId: string) => string | undefined,
): AccountRemovalSummary {
  // Grouping keeps the order of first appearance, so sorting first puts the task with the newest
  // session on top. toSorted leaves `purge` itself in its order.
  const newestFirst = purge.toSorted((a, b) => b.lastActiveAt.localeCompare(a.lastActiveAt))
  const tasks = [...Map.groupBy(newestFirst, ({ taskId }) => taskId)].flatMap(([id, sessions]) => {
    if (!id) return []
    const runningSessions = sessions.filter(({ live }) => live).length
    return { id, name: taskNameOf(id) ?? '', deletedSessions: sessions.length, runningSessions }
  })
  return {
    tasks,
    deletedSessions: purge.length,
    deletedSessionIds: purge.map(({ id }) => id),
    deletedTasks: tasks.length,
    keptSessions: keep.length,
    runningSessions: [...keep, ...purge].filter(({ live }) => live).length,
  }
}
