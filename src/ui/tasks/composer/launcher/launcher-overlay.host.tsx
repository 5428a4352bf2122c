import { useLauncherState } from '#ui/foundation/launcher/launcher-state.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { LauncherPanel } from './launcher-panel.tsx'

/** The launcher over the page of a main window. Every opening starts afresh. */
function LauncherOverlay() {
  const { launcherOpen, launcherInitialTab, launcherSeed, launcherGeneration } = useLauncherState()
  return launcherOpen && <LauncherPanel key={launcherGeneration} seed={launcherSeed} tab={launcherInitialTab} />
}

export default { windows: ['main'], gates: 'inside', Component: LauncherOverlay } satisfies HostSlot
