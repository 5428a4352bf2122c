import { queryOptions, type QueryClient } from '@tanstack/react-query'
import type { ArchivedTasks } from '#common/task-query/archive-search.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { queryKeys } from './query-keys.ts'

type TaskClient = Pick<BackendClient, 'app'>

const nothingRead: ArchivedTasks = { tasks: [], stages: [] }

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

/** What this page has read of the archive. Whoever searches there adds to it. */
export const readArchiveQuery = queryOptions({
  queryKey: queryKeys.archivedTasks(),
  queryFn: (): ArchivedTasks => nothingRead,
  initialData: nothingRead,
  staleTime: 'static',
  gcTime: Infinity,
})

export function rememberArchived(queryClient: QueryClient, found: ArchivedTasks): void {
  queryClient.setQueryData<ArchivedTasks>(queryKeys.archivedTasks(), ({ tasks, stages } = nothingRead) => ({
    tasks: [...new Map([...tasks, ...found.tasks].map((task) => [task.id, task])).values()],
    stages: [...new Map([...stages, ...found.stages].map((stage) => [stage.taskId, stage])).values()],
  }))
}
