import type { PendingReconnect } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { SavedConnection } from '../launch-plan.ts'
import type { WindowRecord } from '../window-record.ts'

export interface SplashWindowsOptions {
  /** The connection manager's books of which window waits for which connection. */
  records: {
    wait(windowId: number, configId: string, place: { surface: 'splash'; route: string }): void
    leave(windowId: number): void
    followingWindow(configId: string): number | undefined
  }
  openSplash: (record: WindowRecord, configId: string) => ShellWindow
  /** Answers the window that shows the recovery screen. */
  replaceWithRecovery: (
    window: ShellWindow,
    record: WindowRecord,
    recovery: PendingReconnect,
  ) => ShellWindow | undefined
}

/** Local windows that stand in for those of another machine until the connection to that is there, or has failed. */
export interface SplashWindows {
  open(record: WindowRecord, config: SavedConnection): ShellWindow
  /** The connection's waiting windows, without the one that it follows already. @uncalled */
  splashIds(configId: string): number[]
  configOf(windowId: number): string | undefined
  /** The splash has become the connected window. */
  converted(windowId: number): void
  land(windowId: number, error?: string): ShellWindow | undefined
  /** @uncalled */
  landAll(error?: string): void
  cancel(windowId: number): boolean
}

/** The longest detail that the page's bridge takes. */
const maxDetailLength = 2000

export function createSplashWindows({ records, openSplash, replaceWithRecovery }: SplashWindowsOptions): SplashWindows {
  const tracked = new Map<number, { window: ShellWindow; record: WindowRecord; configId: string; name: string }>()
  const findLive = (windowId: number) => {
    const splash = tracked.get(windowId)
    return splash?.window.destroyed ? undefined : splash
  }

  const land = (windowId: number, error?: string) => {
    const splash = findLive(windowId)
    if (!splash) return undefined
    const { window, record, configId, name } = splash
    tracked.delete(windowId)
    try {
      return replaceWithRecovery(window, record, {
        configId,
        postConnectRoute: record.route,
        ...(error !== undefined && { cause: 'launch', detail: error.slice(0, maxDetailLength), name }),
      })
    } finally {
      records.leave(windowId)
    }
  }

  return {
    open(record, { id: configId, name }) {
      const window = openSplash(record, configId)
      tracked.set(window.id, { window, record, configId, name })
      window.on('closed', () => tracked.delete(window.id) && records.leave(window.id))
      records.wait(window.id, configId, { surface: 'splash', route: record.route })
      return window
    },
    splashIds: (configId) =>
      [...tracked.keys()].filter(
        (id) => findLive(id)?.configId === configId && id !== records.followingWindow(configId),
      ),
    configOf: (windowId) => findLive(windowId)?.configId,
    converted: (windowId) => void tracked.delete(windowId),
    land,
    landAll: (error) => [...tracked.keys()].forEach((windowId) => land(windowId, error)),
    cancel(windowId) {
      if (!findLive(windowId)) return false
      const replacement = land(windowId)
      if (replacement) records.leave(replacement.id)
      return true
    },
  }
}
