/*
 * Puts each announced usage reading into the cached query of its account, so that views show it
 * without asking again.
 */
import type { UsageResult } from '#common/agents/usage.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { newerUsage } from './newer-usage.ts'

export default (({ queryClient }) => ({
  'agent-usage-updated'({ adapterId, accountId, result }) {
    const queryKey = queryKeys.agentUsage(adapterId, accountId)
    // The updater gets the stored result, or undefined if there is none yet.
    queryClient.setQueryData<UsageResult>(queryKey, (before) => newerUsage(before, result))
    void cancelRead(queryClient, queryKey)
  },
})) satisfies EventSlot
