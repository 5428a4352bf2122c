/*
 * Shows the dialog while `hostProfileRequest` holds a target and loads its code on demand; closing
 * sets the value to null, which unmounts it.
 */
import { Suspense } from 'react'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { hostProfileRequest } from './use-open-host-profile.ts'

const OpenHostProfileDialog = trackLazyResidency(
  () => import('./open-host-profile-dialog.tsx'),
  'OpenHostProfileDialog',
)

function OpenHostProfile() {
  // The server's id is the dialog's key, so a different profile starts without the previous pick.
  const target = usePageValue(hostProfileRequest)
  return (
    <Suspense>
      {target && (
        <OpenHostProfileDialog key={target.serverId} target={target} onClose={() => hostProfileRequest.set(null)} />
      )}
    </Suspense>
  )
}

export default {
  windows: ['main', 'overlay', 'launcher'],
  gates: 'inside',
  Component: OpenHostProfile,
} satisfies HostSlot
