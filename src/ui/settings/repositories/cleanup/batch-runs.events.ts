/*
 * Puts each progress event straight into the cache entry that `latestBatchRunQuery` reads, and has
 * the worktree inventory read again once a run is completed.
 */
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'

export default (({ queryClient }) => ({
  'sync-batch-progress'(run) {
    const queryKey = queryKeys.latestBatchUpdateRun(run.repoId)
    queryClient.setQueryData(queryKey, run)
    // A read still under way could otherwise replace this newer state with an older one.
    void cancelRead(queryClient, queryKey)
    if (run.state === 'completed') void queryClient.invalidateQueries({ queryKey: queryKeys.worktreeInventory() })
  },
})) satisfies EventSlot
