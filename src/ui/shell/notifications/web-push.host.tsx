/*
 * Renews the web push subscription when a main window opens in a plain browser, and again if the
 * client's tunnel changes.
 */
import { useEffect } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** Desktop windows get the desktop's own notifications. */
function WebPushHost() {
  const { tunnel } = useBackendClient()
  useEffect(() => {
    if (getHostBridge() || !('serviceWorker' in navigator)) return
    // Loaded on demand, so windows that leave at the check above do not fetch the push code from
    // here.
    const resync = async () => (await import('./web-push.ts')).resyncPushSubscription(tunnel)
    logFailure('renewing the push subscription', resync())
  }, [tunnel])
  return null
}

export default { windows: ['main'], gates: 'inside', Component: WebPushHost } satisfies HostSlot
