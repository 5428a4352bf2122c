import { useEffect } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { parkedTerminals } from './adopt.ts'

/** Lets go of the widgets of terminals that have been closed. */
function ParkedTerminals() {
  const { events } = useBackendClient()
  useEffect(
    () => events.onTerminalsChanged((terminals) => parkedTerminals.retainOnly(terminals.map(({ id }) => id))),
    [events],
  )
  return null
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: ParkedTerminals } satisfies HostSlot
