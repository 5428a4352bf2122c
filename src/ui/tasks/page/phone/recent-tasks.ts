/*
 * Picks the tasks with the latest activity, leaving out archived ones, from the task list and a
 * map of sessions by task id.
 */
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { lastActivityAt } from '#ui/session/view/status/session-facts.ts'

export interface RecentTask {
  task: TaskSummary
  sessions: readonly SessionRecord[]
}

/** In milliseconds; 0 when nobody knows. */
const activityOf = ({ task, sessions }: RecentTask): number =>
  Math.max(Date.parse(task.updatedAt) || 0, ...sessions.map(lastActivityAt))

/** The tasks in which something has happened last. */
export function recentTasksForDrawer(
  tasks: readonly TaskSummary[],
  sessionsByTaskId: ReadonlyMap<string, readonly SessionRecord[]>,
  limit = 5,
): RecentTask[] {
  // Activity is worked out once per task, before the sort. Equal times go by the smaller id, which
  // keeps the order steady: b at 200, c at 300 and a at 200 give c, a, b.
  return tasks
    .filter(({ status }) => status !== 'archived')
    .map((task) => ({ task, sessions: sessionsByTaskId.get(task.id) ?? [] }))
    .map((entry) => ({ entry, at: activityOf(entry) }))
    .toSorted((one, other) => other.at - one.at || (one.entry.task.id < other.entry.task.id ? -1 : 1))
    .slice(0, limit)
    .map(({ entry }) => entry)
}
