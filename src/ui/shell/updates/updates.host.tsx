/*
 * Mounts the follower of the updater's events and registers the commands to check and to restart,
 * while rendering nothing. Both commands obey the shared state: a check is refused while the
 * button for it is busy or disabled, and a restart needs a downloaded version.
 */
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { checkForUpdates, restartToUpdate, useAppUpdates, useFollowedUpdates } from './app-updates.ts'

function UpdateCommands() {
  useFollowedUpdates()
  const { button, status } = useAppUpdates()
  const bus = useCommandBus()
  const hasUpdater = getHostBridge()?.updater !== undefined
  const canCheck = !button.busy && !button.disabled
  useZoneCommand(bus, 'check-for-updates', checkForUpdates, { enabled: hasUpdater && canCheck })
  useZoneCommand(bus, 'restart-to-update', restartToUpdate, { enabled: hasUpdater && status.downloaded })
  return null
}

export default { windows: ['main'], gates: 'outside', Component: UpdateCommands } satisfies HostSlot
