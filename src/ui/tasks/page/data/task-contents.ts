import { useCallback, useMemo } from 'react'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { useArchivedSessionsForTask, useSessionRosterSelect } from '#ui/session/data/roster.ts'
import { useTaskTerminals } from '#ui/session/terminal/list/terminal-actions.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'

/** Everything that a task holds, as far as it was read. What was not read yet is undefined, and never taken for gone. */
export interface TaskContents {
  sessions: readonly SessionRecord[] | undefined
  archivedSessions: readonly ArchivedSession[] | undefined
  terminals: readonly ListedTerminal[] | undefined
  resources: readonly TaskResourceRecord[] | undefined
}

/** The task's sessions. Those of an archived task are no longer among all the others, so they are read with it. */
export function useArchivedTaskSessions(
  taskId: string,
  tasks: readonly TaskSummary[],
): readonly SessionRecord[] | undefined {
  const isArchived = tasks.some(({ id, status }) => id === taskId && status === 'archived')
  const select = useCallback(
    (sessions: readonly SessionRecord[]) => sessions.filter((each) => each.taskId === taskId && !each.archived),
    [taskId],
  )
  const roster = useSessionRosterSelect(taskId, isArchived, select)
  return isArchived && !roster.isSuccess ? undefined : roster.data
}

export function useTaskContents(task: TaskSummary): TaskContents {
  const { id } = task
  const sessions = useArchivedTaskSessions(id, [task])
  const archived = useArchivedSessionsForTask(id)
  const { data: terminals } = useTaskTerminals(id)
  const { data: resources } = useTaskResources(id)
  const archivedSessions = archived.settled ? archived.sessions : undefined
  return useMemo(
    () => ({ sessions, archivedSessions, terminals, resources }),
    [sessions, archivedSessions, terminals, resources],
  )
}
