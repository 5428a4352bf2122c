import { useQueries, useQuery, type QueryClient, type UseQueryResult } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { taskQuery, tasksQuery } from '#ui/foundation/cache/tasks-query.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { compareTasks } from '#ui/foundation/events/tasks/task-correlations.ts'
import { cachedTasks } from '#ui/foundation/helpers/place-context.ts'
import { taskAction, type TaskActionContext } from './task-action.ts'

export const useTasks = ({ enabled = true }: { enabled?: boolean } = {}) =>
  useQuery({ ...tasksQuery(useBackendClient()), enabled })

/** One task, listed or archived. `data` is null when there is no such task. */
export function useTask(taskId: string | undefined) {
  const client = useBackendClient()
  const listed = useQuery({
    ...tasksQuery(client),
    enabled: Boolean(taskId),
    select: (tasks) => tasks.find(({ id }) => id === taskId) ?? null,
  })
  const isUnlisted = Boolean(taskId) && listed.data === null
  const found = useQuery({ ...taskQuery(client, taskId ?? ''), enabled: isUnlisted })
  return isUnlisted ? found : listed
}

/**
 * Reads those of the given tasks that the list of tasks lacks: null for a task that is gone, undefined until that is
 * known.
 */
export function useUnlistedTasks(taskIds: readonly string[]): ReadonlyMap<string, TaskSummary | null | undefined> {
  const client = useBackendClient()
  const { data: tasks } = useTasks()
  const listed = useMemo(() => tasks && new Set(tasks.map(({ id }) => id)), [tasks])
  const asked = listed ? [...new Set(taskIds)].filter((id) => !listed.has(id)) : []
  const answers = useQueries({ queries: asked.map((id) => taskQuery(client, id)), combine: dataOf })
  const names = JSON.stringify(asked)
  return useMemo(() => {
    const ids = JSON.parse(names) as string[]
    return new Map(ids.map((id, index) => [id, answers[index]]))
  }, [names, answers])
}

const dataOf = (results: readonly UseQueryResult<TaskSummary | null>[]) => results.map(({ data }) => data)

/** How many tasks each repository or group has, including archived ones. */
export function useTaskCounts(ids: readonly string[]) {
  const { app } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.taskCounts(ids),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).countTasksOf([...ids]),
    enabled: ids.length > 0,
  })
}

/** Puts an answered task into the cached list, unless the list has a newer version of it or was never read. */
export function putCachedTask(queryClient: QueryClient, task: TaskSummary): void {
  const tasks = cachedTasks(queryClient)
  const known = tasks?.find(({ id }) => id === task.id)
  if (!tasks || (known && known.updatedAt >= task.updatedAt)) return
  const others = tasks.filter((each) => each !== known)
  queryClient.setQueryData(queryKeys.tasks(), [...others, task].toSorted(compareTasks))
}

/** The task's failed starts that can be tried again: those that left no session behind. */
export const useTaskStartFailuresQuery = (taskId: string | undefined) => {
  const { app } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.taskStartFailures(taskId ?? ''),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).getTaskStartFailures(taskId ?? ''),
    enabled: Boolean(taskId),
  })
}

/** The agent of the session that created the task, read afresh for each view. */
export const useTaskCreatorAgent = (taskId: string | undefined, enabled = true) => {
  const { app } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.taskCreatorAgent(taskId ?? ''),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).getTaskCreatorAgent(taskId ?? ''),
    enabled: enabled && Boolean(taskId),
    gcTime: 0,
  })
}

const rememberTask = (task: TaskSummary, _variables: unknown, { queryClient }: { queryClient: QueryClient }) =>
  putCachedTask(queryClient, task)

export const useUpdateTask = taskAction(
  'taskAction.failed.update',
  ({ app }, { taskId, ...updates }: { taskId: string; name?: string; prompt?: string; projectId?: string | null }) =>
    app.updateTask(taskId, updates),
  { succeeded: rememberTask },
)

export const useSetTaskStarred = taskAction(
  'taskAction.failed.update',
  ({ app }, { taskId, starred }: { taskId: string; starred: boolean }) => app.setTaskStarred(taskId, starred),
  { succeeded: rememberTask },
)

export const useUnarchiveTask = taskAction(
  'taskAction.failed.restore',
  ({ app }, { taskId }: { taskId: string }) => app.unarchiveTask(taskId),
  { succeeded: rememberTask },
)

/** Tries a failed start again. The new session can be found by the same launch key. */
export const useRetryTaskLaunch = taskAction(
  'taskDetail.startFailed.retryError',
  ({ app }, { taskId, failureId, launchKey }: { taskId: string; failureId: string; launchKey: string }) =>
    app.retryTaskLaunch(taskId, failureId, launchKey),
)

type SessionTask = Awaited<ReturnType<BackendClient['app']['orvaneizeStoredSession']>>
type StoredSessionInput = Parameters<BackendClient['app']['orvaneizeStoredSession']>[0]
type ExternalSessionInput = Parameters<BackendClient['app']['orvaneizeExternalSession']>[0]

function rememberAdopted({ task }: SessionTask, _input: unknown, { queryClient }: TaskActionContext): void {
  putCachedTask(queryClient, task)
  for (const queryKey of [queryKeys.resumableSessions(), queryKeys.agentSessions()]) {
    void queryClient.invalidateQueries({ queryKey })
  }
}

/** Makes a task from a conversation that an agent program has stored. */
export const useOrvanizeStoredSession = taskAction(
  'taskAction.failed.adopt',
  ({ app }, input: StoredSessionInput) => app.orvaneizeStoredSession(input),
  { succeeded: rememberAdopted },
)

/** Makes a task from a conversation that is open in an agent program now. */
export const useOrvanizeExternalSession = taskAction(
  'taskAction.failed.adopt',
  ({ app }, input: ExternalSessionInput) => app.orvaneizeExternalSession(input),
  { succeeded: rememberAdopted },
)
