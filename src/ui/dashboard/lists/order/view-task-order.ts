import { queryOptions, useQuery, useQueryClient } from '@tanstack/react-query'
import { orderKeysBetween } from '#common/collections/order-keys.ts'
import type { DashboardView, OrderAnchor, TaskOrderKeys } from '#common/tasks/organising.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { dashboardViewsQuery } from '#ui/dashboard/tabs/use-dashboard-tabs.ts'
import { manualOrderKeysForMoves } from './manual-order.ts'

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

/** The order of each tab that the person has just made, while the back end doesn't have it yet. */
const ordersUnderWay = createPageValue<ReadonlyMap<string, { keys: TaskOrderKeys; moves: number }>>(new Map())

const idsOf = (views: readonly DashboardView[]) => views.map(({ id }) => id)

/** The order into which the person has put the tasks of a tab. */
export function useDashboardViewTaskOrder(viewId: string | undefined): ViewTaskOrder {
  const client = useBackendClient()
  const views = useQuery({ ...dashboardViewsQuery(client), select: idsOf })
  const orders = useQuery(viewTaskOrdersQuery(client))
  const underWay = usePageValue(ordersUnderWay).get(viewId ?? '')
  if (!views.data) return { status: views.isError ? 'failed' : 'pending' }
  if (viewId === undefined || !views.data.includes(viewId)) return { status: 'none' }
  if (!orders.data) return { viewId, status: orders.isError ? 'failed' : 'pending' }
  const known = orders.data.find((order) => order.viewId === viewId)?.keys
  return { viewId, keys: underWay?.keys ?? known ?? noKeys, status: 'ready' }
}

export interface TaskReorder {
  taskIds: readonly string[]
  anchor: OrderAnchor
  /** The whole order that the page shows, where the tab has none for all of these tasks. */
  adopt: readonly string[] | null
  /** The person gives up the order by hand that the tab has. */
  replaces: boolean
}

function keysAfter(keys: TaskOrderKeys, { adopt, anchor, taskIds }: TaskReorder): TaskOrderKeys {
  const fresh = adopt && orderKeysBetween(undefined, undefined, adopt.length)
  const before = fresh ? Object.fromEntries(adopt.map((id, index) => [id, fresh[index]!])) : keys
  const tasks = Object.entries(before).map(([id, manualOrder]) => ({ id, manualOrder }))
  return { ...before, ...Object.fromEntries(manualOrderKeysForMoves(tasks, taskIds, anchor) ?? []) }
}

/** Moves tasks in the order of a tab. It is shown at once; answers whether the back end has it too. */
export function useReorderViewTasks({ keys = noKeys, viewId }: ViewTaskOrder) {
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  return async (change: TaskReorder): Promise<boolean> => {
    if (viewId === undefined) return false
    const { adopt, anchor, replaces, taskIds } = change
    const count = (by: number, next?: TaskOrderKeys) => {
      const all = new Map(ordersUnderWay.read())
      const known = all.get(viewId)
      const moves = (known?.moves ?? 0) + by
      if (moves > 0) all.set(viewId, { keys: next ?? known!.keys, moves })
      else all.delete(viewId)
      ordersUnderWay.set(all)
    }
    count(1, keysAfter(ordersUnderWay.read().get(viewId)?.keys ?? keys, change))
    const [taskId] = taskIds
    const adopted = adopt && [...adopt]
    const isDone = await (
      taskIds.length === 1
        ? app.reorderDashboardViewTask(viewId, taskId!, anchor, adopted, replaces)
        : app.reorderDashboardViewTasks(viewId, [...taskIds], anchor, adopted, replaces)
    ).then(
      () => true,
      (err: Error) => {
        reportTaskFailure('dashboard.order.failed', err)
        return false
      },
    )
    // What the back end made of it takes the place of what was shown.
    await queryClient.invalidateQueries({ queryKey: viewTaskOrdersQuery({ app }).queryKey })
    count(-1)
    return isDone
  }
}
