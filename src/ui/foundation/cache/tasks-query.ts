import { queryOptions, type QueryClient } from '@tanstack/react-query'
import type { StoredTaskStage } from '#common/tasks/task-stages.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { queryKeys } from './query-keys.ts'

type TaskClient = Pick<BackendClient, 'app'>

/** The tasks that are open, and those that were archived last. Pushed rows keep the list current. */
export const tasksQuery = ({ app }: TaskClient) =>
  queryOptions({
    queryKey: queryKeys.tasks(),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listTasks(),
    staleTime: Infinity,
  })

/** One task, for who doesn't find it in the list; null once it is deleted. */
export const taskQuery = ({ app }: TaskClient, taskId: string) =>
  queryOptions({
    queryKey: queryKeys.task(taskId),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).getTask(taskId),
    // One that isn't there may only be on its way.
    staleTime: ({ state }) => (state.data === null ? 0 : Infinity),
  })

export const archivedTaskCountQuery = ({ app }: TaskClient) =>
  queryOptions({
    queryKey: queryKeys.archivedTaskCount(),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).countArchivedTasks(),
    staleTime: Infinity,
  })

export interface TaskArchive {
  tasks: readonly TaskSummary[]
  stages: readonly StoredTaskStage[]
  isWhole: boolean
}

/** The whole archive, for who looks through it. What has been read of it is shown while the rest is on its way. */
export const taskArchiveQuery = ({ app }: TaskClient, queryClient: QueryClient) => {
  const queryKey = queryKeys.archivedTasks()
  return queryOptions({
    queryKey,
    async queryFn({ signal }): Promise<TaskArchive> {
      const client = withAbortSignal(app, { signal })
      const isFirst = queryClient.getQueryData(queryKey) === undefined
      let tasks: readonly TaskSummary[] = []
      let stages: readonly StoredTaskStage[] = []
      let shown = 0
      for (;;) {
        const last = tasks.at(-1)
        const page = await client.listArchivedTasks(last?.id, last?.archivedAt)
        if (page.tasks.length === 0) return { tasks, stages, isWhole: true }
        tasks = [...tasks, ...page.tasks]
        stages = [...stages, ...page.stages]
        // Whoever draws the archive does so anew each time, and with each page takes longer.
        if (!isFirst || signal.aborted || tasks.length < 2 * shown) continue
        shown = tasks.length
        queryClient.setQueryData(queryKey, { tasks, stages, isWhole: false })
      }
    },
    staleTime: Infinity,
  })
}
