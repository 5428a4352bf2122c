/*
 * Puts the statuses that the back end announces straight into the cache, which is what keeps them
 * current, as their query never goes stale by itself.
 */
import type { AdapterUpdateStatus } from '#common/agents/installs.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'

export default (({ queryClient }) => ({
  'adapter-updates-changed'(statuses) {
    const queryKey = queryKeys.adapterUpdates()
    queryClient.setQueryData<readonly AdapterUpdateStatus[]>(queryKey, statuses)
    // A read still under way may carry older statuses than those just announced.
    void cancelRead(queryClient, queryKey)
    void queryClient.invalidateQueries({ predicate: (query) => queryKeys.mcpServers.match(query.queryKey) })
  },
})) satisfies EventSlot
