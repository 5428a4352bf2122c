import type { TaskOrderKeys } from '#common/tasks/organising.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'

interface ViewOrder {
  viewId: string
  keys: TaskOrderKeys
}

export default (({ queryClient }) => ({
  /** The event brings only the keys that one move has written. */
  'dashboard-view-task-order-changed'({ viewId, keys }) {
    const queryKey = queryKeys.dashboardViewTaskOrders()
    const isRead = queryClient.getQueryData(queryKey) !== undefined
    queryClient.setQueryData<readonly ViewOrder[]>(queryKey, (orders) => {
      const known = orders?.find((order) => order.viewId === viewId)
      const others = orders?.filter((order) => order !== known)
      return others && [...others, { viewId, keys: { ...known?.keys, ...keys } }]
    })
    // A read that is under way may be older.
    if (!isRead || queryClient.isFetching({ queryKey }) > 0) void queryClient.invalidateQueries({ queryKey })
  },
})) satisfies EventSlot
