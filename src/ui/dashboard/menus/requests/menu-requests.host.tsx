/*
 * Draws the request held in the shared `menuRequest` value, or nothing while that is null. Closing
 * sets it back to null, and a newer request takes the place of the current one.
 */
import { Suspense } from 'react'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { menuRequest } from '#ui/work/menus/menu-requests.ts'

const MenuRequestView = trackLazyResidency(() => import('./menu-request-view.tsx'), 'MenuRequestView')

function MenuRequests() {
  const request = usePageValue(menuRequest)
  return (
    request && (
      <Suspense>
        <MenuRequestView request={request} onClose={() => menuRequest.set(null)} />
      </Suspense>
    )
  )
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: MenuRequests } satisfies HostSlot
