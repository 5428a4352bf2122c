import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { applyTaskStageUpdates } from './task-stages.ts'

export default (({ queryClient, invalidateOrDefer }) => ({
  'task-stages-changed'(rows) {
    applyTaskStageUpdates(queryClient, rows)
    const queryKey = queryKeys.taskStages()
    // A list that is on its way may be older than these rows.
    if (queryClient.isFetching({ queryKey }) > 0) invalidateOrDefer(queryKey)
  },
})) satisfies EventSlot
