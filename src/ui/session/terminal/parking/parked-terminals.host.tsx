/*
 * Listens for changes of the terminal list and keeps only the parked widgets whose ids are still
 * in it. It draws nothing; the effect returns the subscription's result as its cleanup.
 */
import { useEffect } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { parkedTerminals } from './adopt.ts'

/** Disposes of the parked widgets of closed terminals. */
function ParkedTerminals() {
  const { events } = useBackendClient()
  useEffect(
    () => events.onTerminalsChanged((terminals) => parkedTerminals.retainOnly(terminals.map(({ id }) => id))),
    [events],
  )
  return null
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: ParkedTerminals } satisfies HostSlot
