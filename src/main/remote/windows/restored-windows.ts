/*
 * Brings back windows of remote hosts as splash windows. restore stores the splash that launch may
 * already have opened, then sends each record through openRecord, which looks up its saved
 * connection and hands both to the splash windows. Those are given openSplash to obtain a window
 * and replaceWithRecovery to turn that window into the recovery screen.
 */
import type { PendingReconnect } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../../desktop-context.ts'
import type { LaunchPlan, SavedConnection } from '../../windows/launch-plan.ts'
import type { RestoreSplash } from '../../windows/restore-splash.ts'
import { createSplashWindows, type SplashWindowsOptions } from '../../windows/remote/splash-windows.ts'
import type { WindowRecord } from '../../windows/window-record.ts'
import type { WindowPages } from './window-pages.ts'

export interface RestoredWindowPorts extends Pick<DesktopContext, 'windows'> {
  pages: WindowPages
  records: SplashWindowsOptions['records']
  getSaved: () => readonly SavedConnection[]
  showRecovery: (window: ShellWindow, recovery: PendingReconnect) => void
}

/** Windows of other machines come back at once, and get their page as soon as their host answers. */
export function createRestoredWindows({ windows, pages, records, getSaved, showRecovery }: RestoredWindowPorts) {
  let first: RestoreSplash | undefined

  function openSplash(record: WindowRecord, configId: string): ShellWindow {
    // The record whose key matches the launch splash takes over that window; opening another would
    // show it twice.
    const splash = first?.key === record.key ? first : windows.openRestoreSplash(record, configId)
    const window = splash.current()!
    splash.revealAfterGrace()
    // Who is quick enough never sees that another page stood in.
    const stop = window.page.on('painted', () => {
      // Paints of the local page are ignored and the listener stays on. The first paint of another
      // page removes it and reveals the window.
      if (pages.showsLocalPage(window)) return
      stop()
      splash.reveal()
    })
    return window
  }

  const splashes = createSplashWindows({
    records,
    openSplash,
    // The splash itself becomes the recovery screen.
    replaceWithRecovery(window, _record, recovery) {
      showRecovery(window, recovery)
      return window
    },
  })

  function openRecord(record: WindowRecord): ShellWindow | undefined {
    const { connection } = record
    // False for a local record, undefined when the connection is no longer saved; either way no
    // window opens.
    const config = connection.kind === 'remote' && getSaved().find(({ id }) => id === connection.configId)
    return config ? splashes.open(record, config) : undefined
  }
  return {
    splashes,
    openRecord,
    restore: ({ remotesToRestore, restoreSplash }: Pick<LaunchPlan, 'remotesToRestore' | 'restoreSplash'>): void => {
      // Must come before the loop, because openSplash reads it.
      first = restoreSplash
      remotesToRestore.forEach(openRecord)
    },
  }
}

export type RestoredWindows = ReturnType<typeof createRestoredWindows>
