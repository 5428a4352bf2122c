/*
 * Makes links that name the host's own ports open through a forwarded port. It renders nothing and
 * works in one effect, which replaces the shared `addressOpener` and listens for clicks on links
 * that open in a new tab. Both ways end in the same `open`, which imports the forwarding code on
 * demand and logs its failure.
 */
import { useEffect } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { addressOpener, openInBrowser } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { toForwardRequest } from './forward-request.ts'

/** In a window of another machine, links to `localhost` mean that machine. */
function ForwardedLinksHost() {
  const t = useTranslation()
  useEffect(() => {
    const { bindingKind, remote } = getHostBridge() ?? {}
    if (bindingKind !== 'remote' || !remote?.openPortForward) return
    const open = (address: string) => {
      const follow = async () => (await import('./forwarded-links.ts')).openLinkWithPortForward(address, t)
      logFailure('opening a link of the host', follow())
    }
    // Texts of agents hold plain links. A link with `data-forwarded` names a port of this computer already.
    const follow = (event: MouseEvent) => {
      const selector = 'a[target="_blank"]:not([data-forwarded])'
      const link = event.target instanceof Element ? event.target.closest<HTMLAnchorElement>(selector) : null
      // A click that another handler has taken, or whose address names no port of the host, keeps
      // its usual course.
      if (event.defaultPrevented || !link || !toForwardRequest(link.href)) return
      event.preventDefault()
      open(link.href)
    }
    addressOpener.set(open)
    document.addEventListener('click', follow)
    return () => {
      // Without this the shared opener would go on forwarding after the unmount.
      addressOpener.set(openInBrowser)
      document.removeEventListener('click', follow)
    }
  }, [t])
  return null
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: ForwardedLinksHost } satisfies HostSlot
