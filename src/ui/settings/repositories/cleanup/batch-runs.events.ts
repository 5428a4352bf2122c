import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'

export default (({ queryClient }) => ({
  'sync-batch-progress'(run) {
    queryClient.setQueryData(queryKeys.latestBatchUpdateRun(run.repoId), run)
    if (run.state === 'completed') void queryClient.invalidateQueries({ queryKey: queryKeys.worktreeInventory() })
  },
})) satisfies EventSlot
