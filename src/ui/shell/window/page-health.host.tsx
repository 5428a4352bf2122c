/*
 * Answers each health request of the desktop by making one real call to the back end and racing it
 * against the given budget.
 */
import { useEffect } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** Tells the desktop, when it asks, whether a request of this page still reaches its back end. */
function PageHealthHost() {
  const client = useBackendClient()
  useEffect(() => {
    const host = getHostBridge()?.window
    return host?.onHealthRequest?.(({ nonce, budgetMs }) => {
      // The first outcome settles the promise and later ones are ignored. With a budget of 2000
      // ms, a reply after 2500 ms has already been answered as unhealthy; a rejected call counts
      // as unhealthy at once.
      const { promise: known, resolve } = Promise.withResolvers<boolean>()
      const late = setTimeout(resolve, budgetMs, false)
      client.app.getHostCapabilities().then(
        () => resolve(true),
        () => resolve(false),
      )
      void known.then((healthy) => {
        clearTimeout(late)
        host.answerHealthRequest?.({ nonce, healthy })
      })
    })
  }, [client])
  return null
}

export default {
  windows: ['main', 'overlay', 'launcher'],
  gates: 'outside',
  Component: PageHealthHost,
} satisfies HostSlot
