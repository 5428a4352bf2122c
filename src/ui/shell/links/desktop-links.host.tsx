import { useEffect } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { followAppLinkHere } from '#ui/foundation/links/open-app-link.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** Takes the links for which the desktop chose this window, also while nobody is signed in yet. */
function DesktopLinksHost() {
  useEffect(() => {
    const protocol = getHostBridge()?.protocol
    const stop = protocol?.onOpenLink?.(followAppLinkHere)
    const takeMissed = async () => (await protocol?.declareDeepLinks?.())?.forEach((url) => followAppLinkHere(url))
    logFailure('taking links', takeMissed())
    return stop
  }, [])
  return null
}

export default { windows: ['main'], gates: 'outside', Component: DesktopLinksHost } satisfies HostSlot
