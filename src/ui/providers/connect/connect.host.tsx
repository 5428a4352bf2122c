/*
 * The connect dialog is mounted here whenever the shared request is set, and closing it sets the
 * request back to null.
 */
import { Suspense } from 'react'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { connectRequest } from './connect-requests.ts'

const ConnectDialog = trackLazyResidency(() => import('./connect-dialog.tsx'), 'ConnectDialog')

function ConnectHost() {
  // The provider id is the dialog's key, so a request for another provider starts with fresh
  // state.
  const request = usePageValue(connectRequest)
  return (
    <Suspense>
      {request && <ConnectDialog key={request.providerId} request={request} onClose={() => connectRequest.set(null)} />}
    </Suspense>
  )
}

export default { windows: ['main', 'overlay', 'launcher'], gates: 'inside', Component: ConnectHost } satisfies HostSlot
