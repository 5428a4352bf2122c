import { Suspense } from 'react'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { isReconnectPending } from '#ui/shell/commands/app-command.ts'
import { WindowDragBackdrop } from '#ui/shell/hosts/window-overlays.tsx'
import { useWindowConnectState } from '../data/connect-state.ts'

const ConnectingOverlay = trackLazyResidency(() => import('./connecting-overlay.tsx'), 'default', 'connecting')

/** The window stands in for one of another machine until that answers. */
const isStandIn = new URLSearchParams(location.search).get('mode') === 'restoring'

/**
 * Whether the window shows another machine. Its host comes back, or gets another server, under the page: the person
 * reads and writes on.
 */
const isHostWindow = getHostBridge()?.bindingKind === 'remote'

/** Covers a window that is about to show another machine: whatever the person did in it would be gone. */
function ConnectingHost() {
  const connectState = useWindowConnectState()
  // The recovery screen says it itself.
  const isCovered = usePageValue(isReconnectPending)
  const isConnecting =
    connectState.state === 'connecting' && connectState.forThisWindow && (connectState.initiatedHere || !isHostWindow)
  if (isCovered || !(isStandIn || isConnecting)) return null
  return (
    <Suspense fallback={<WindowDragBackdrop />}>
      <ConnectingOverlay connectState={connectState} isAgain={isStandIn} />
    </Suspense>
  )
}

export default { windows: ['main'], gates: 'outside', Component: ConnectingHost } satisfies HostSlot
