import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { createAdapterCapabilitySync } from './capability-sync.ts'

export default (({ client: { events }, queryClient }) => {
  const sync = createAdapterCapabilitySync(queryClient)
  events.onReconnect?.(() => sync.reconnect())
  return { 'adapter-capabilities-changed': ({ adapterId, record }) => void sync.push(adapterId, record) }
}) satisfies EventSlot
