import { MutationObserver, type QueryClient } from '@tanstack/react-query'
import { queryKeys } from '../cache/query-keys.ts'
import { agentSessionsQuery } from '../cache/roster-query.ts'
import { archivedTaskCountQuery } from '../cache/tasks-query.ts'
import type { BackendClient } from '../client/backend-client.ts'
import { pageLog } from '../diagnostics/page-log.ts'
import { refreshAccountMutation } from '../events/account-queries.ts'
import { terminalsQuery } from '../terminals/terminals-query.ts'

interface Page {
  client: BackendClient
  queryClient: QueryClient
}

/** Brings the signed-in account up to date. Whoever is not signed in, or offline, has nothing to refresh. */
export function refreshAccountAtStart({ client, queryClient }: Page): void {
  const refresh = new MutationObserver(queryClient, refreshAccountMutation(client, queryClient))
  refresh.mutate().catch(() => {})
}

/** Reads what every main window shows: how its tabs and groups look, the long lists, and what their rows name. */
export async function prefetchMainWindow({ client, queryClient }: Page): Promise<void> {
  const { app } = client
  await Promise.all([
    queryClient.prefetchQuery({ queryKey: queryKeys.dashboardViews(), queryFn: () => app.listDashboardViews() }),
    queryClient.prefetchQuery({
      queryKey: queryKeys.dashboardViewTaskOrders(),
      queryFn: () => app.listDashboardViewTaskOrders(),
    }),
    queryClient.prefetchQuery({ queryKey: queryKeys.taskGroups(), queryFn: () => app.listTaskGroups() }),
    queryClient.prefetchQuery({ queryKey: queryKeys.tasks(), queryFn: () => app.listTasks() }),
    queryClient.prefetchQuery(archivedTaskCountQuery(client)),
    queryClient.prefetchQuery(agentSessionsQuery(client)),
    queryClient.prefetchQuery({ queryKey: queryKeys.taskStages(), queryFn: () => app.listTaskStages() }),
    queryClient.prefetchQuery({ queryKey: queryKeys.repos(), queryFn: () => app.getRepos() }),
    queryClient.prefetchQuery(terminalsQuery(client)),
  ])
}

/** Reads the git state of the worktree whose changes the window's address names. */
type PrefetchStatus = (
  queryClient: QueryClient,
  git: BackendClient['git'],
  addressFragment: string,
  resources: unknown,
) => Promise<unknown>

/** Reads what a window that opens on one task's changes shows first, while its code is loading. */
export async function prefetchChangesWindow(
  taskId: string,
  { client, queryClient }: Page,
  loadStatusPrefetch: () => Promise<PrefetchStatus>,
): Promise<void> {
  const task = queryClient.prefetchQuery({
    queryKey: queryKeys.tasks(),
    queryFn: timed('prefetch:changes-window-task', () => client.app.listTasks()),
  })
  const changes = async () => {
    const [resources, prefetchStatus] = await Promise.all([
      queryClient.fetchQuery({
        queryKey: queryKeys.taskResources(taskId),
        queryFn: timed('prefetch:changes-window-resources', () => client.app.listTaskResources(taskId)),
      }),
      loadStatusPrefetch(),
    ])
    await prefetchStatus(queryClient, client.git, location.hash, resources)
  }
  await Promise.allSettled([task, changes()])
}

function timed<Answer>(label: string, read: () => Promise<Answer>): () => Promise<Answer> {
  return async () => {
    const start = performance.now()
    try {
      return await read()
    } finally {
      pageLog('startup', label, { durationMs: Math.round(performance.now() - start) })
    }
  }
}
