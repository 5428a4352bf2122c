import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** What the desktop application offers a page for commands. Every part may be missing, and all of them in a browser. */
interface CommandHost {
  close?(): void
  reportAvailableCommands?(commands: readonly string[]): void
}

type CommandListener = (command: string, via: string) => void

interface HostHotkeys {
  /** Hears commands that the page is asked to run. */
  onExecute?(listener: CommandListener): (() => void) | void
  /** Hears commands that the main process ran itself. */
  onRan?(listener: CommandListener): (() => void) | void
}

export const isDesktopPage = () => getHostBridge() !== undefined

export const getCommandHost = (): CommandHost => (getHostBridge() as { window?: CommandHost } | undefined)?.window ?? {}

export const getHostHotkeys = (): HostHotkeys => (globalThis as { __hotkeys?: HostHotkeys }).__hotkeys ?? {}

/** The commands behind items of the application menu, which are grey while nobody handles them. */
export const reportedCommands: readonly string[] = [
  ...HotkeyCatalog.filter(({ menuAccelerator }) => menuAccelerator).map(({ id }) => id),
  'check-for-updates',
]
