import { useQuery } from '@tanstack/react-query'
import { useCallback, useMemo } from 'react'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'
import { useArchivedSessionsForTask, useSessionRosterSelect } from '#ui/session/data/roster.ts'
import { groupTaskTerminalsByWorktree } from '#ui/session/workspace/terminals/task-terminals.ts'
import { useTaskResources } from '#ui/tasks/data/task-resources.ts'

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
  const { data: terminals } = useQuery({
    ...terminalsQuery(useBackendClient()),
    select: useCallback(
      (listed: readonly ListedTerminal[]) => [...groupTaskTerminalsByWorktree(listed, id).values()].flat(),
      [id],
    ),
  })
  const { data: resources } = useTaskResources(id)
  const archivedSessions = archived.settled ? archived.sessions : undefined
  return useMemo(
    () => ({ sessions, archivedSessions, terminals, resources }),
    [sessions, archivedSessions, terminals, resources],
  )
}
