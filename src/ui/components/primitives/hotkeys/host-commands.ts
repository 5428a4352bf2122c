import type { HostHotkeys, HostWindow } from '#contract/desktop-channels/host-bridge.ts'
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

export const isDesktopPage = () => getHostBridge() !== undefined

export const getHostWindow = (): HostWindow => getHostBridge()?.window ?? {}

export const getHostHotkeys = (): HostHotkeys => (globalThis as { __hotkeys?: HostHotkeys }).__hotkeys ?? {}

/** The commands behind items of the application menu, which are grey while nobody handles them. */
export const reportedCommands: readonly string[] = [
  ...HotkeyCatalog.filter(({ menuAccelerator }) => menuAccelerator).map(({ id }) => id),
  'check-for-updates',
  'show-release-notes',
  'open-documentation',
  'send-feedback',
  'show-about',
]
