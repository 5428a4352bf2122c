/*
 * Keeps the cached agent capabilities current: pushed changes are applied as they come, and a
 * regained connection triggers the sync's own reconnect step.
 */
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { applyPushedCapabilities, createAdapterCapabilitySync } from '#ui/work/agents/capability-sync.ts'

export default (({ client: { events }, queryClient }) => {
  events.onReconnect?.(() => createAdapterCapabilitySync(queryClient).reconnect())
  return {
    'adapter-capabilities-changed': ({ adapterId, record }) =>
      void applyPushedCapabilities(queryClient, adapterId, record),
  }
}) satisfies EventSlot
