import { useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { followLocalSettings } from '#ui/foundation/settings/app-settings.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** Keeps a window of another machine in the theme and language that the person chooses elsewhere on this device. */
function DevicePreferencesHost() {
  const queryClient = useQueryClient()
  useEffect(() => followLocalSettings(queryClient), [queryClient])
  return null
}

export default { windows: ['main', 'overlay'], gates: 'outside', Component: DevicePreferencesHost } satisfies HostSlot
