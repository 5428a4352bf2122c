import { queryOptions, useQuery } from '@tanstack/react-query'
import type { TaskOrderKeys } from '#common/tasks/organising.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { dashboardViewsQuery } from '#ui/dashboard/tabs/use-dashboard-tabs.ts'

const viewTaskOrdersQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({
    queryKey: queryKeys.dashboardViewTaskOrders(),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listDashboardViewTaskOrders(),
    staleTime: Infinity,
    gcTime: Infinity,
  })

export interface ViewTaskOrder {
  /** Missing when there is no such tab. */
  viewId?: string
  keys?: TaskOrderKeys
  status: 'pending' | 'failed' | 'none' | 'ready'
}

const noKeys: TaskOrderKeys = {}

/** The order into which the person has put the tasks of a tab. */
export function useDashboardViewTaskOrder(viewId: string | undefined): ViewTaskOrder {
  const client = useBackendClient()
  const views = useQuery(dashboardViewsQuery(client))
  const orders = useQuery(viewTaskOrdersQuery(client))
  if (!views.data) return { status: views.isError ? 'failed' : 'pending' }
  if (viewId === undefined || !views.data.some(({ id }) => id === viewId)) return { status: 'none' }
  if (!orders.data) return { viewId, status: orders.isError ? 'failed' : 'pending' }
  return { viewId, keys: orders.data.find((order) => order.viewId === viewId)?.keys ?? noKeys, status: 'ready' }
}
