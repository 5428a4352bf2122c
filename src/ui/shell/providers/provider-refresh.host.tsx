/*
 * Runs the provider refresh ticker while its component is mounted, drawing nothing; the effect's
 * cleanup is whatever the ticker's start returns, and a new query client restarts it.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { startProviderRefreshTicker } from '#ui/foundation/events/providers/refresh-ticker.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

function ProviderRefresh() {
  const queryClient = useQueryClient()
  useEffect(() => startProviderRefreshTicker({ queryClient }), [queryClient])
  return null
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: ProviderRefresh } satisfies HostSlot
