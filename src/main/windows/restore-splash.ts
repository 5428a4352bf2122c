import type { ShellWindow } from '#platform/window.ts'
import type { WindowCreationOptions } from './first-load.ts'
import type { LaunchFocusGrant } from './launch-focus-grant.ts'
import type { WindowRecord } from './window-record.ts'

/** Quicker connections need no stand-in. */
const graceMs = 1_500

/** A hidden local window that stands in for one of another machine until the connection to that is back. */
export interface RestoreSplash {
  readonly key: string
  /** The waiting window; undefined once it was taken or closed. */
  current(): ShellWindow | undefined
  take(): ShellWindow | undefined
  reveal(): void
  revealAfterGrace(): void
}

export function createRestoreSplashes(
  createWindow: (options: WindowCreationOptions) => ShellWindow,
  grant: Pick<LaunchFocusGrant, 'reveal'>,
) {
  return function openRestoreSplash(record: WindowRecord, configId: string, ephemeral = false): RestoreSplash {
    let window: ShellWindow | undefined = createWindow({
      restoreFrom: record,
      restoreSplashConfigId: configId,
      // A held window is minimised, and not every desktop lets a program bring it back on Wayland.
      holdShow: !process.env.WAYLAND_DISPLAY,
      takeLaunchFocus: true,
      ephemeral,
    })
    let timer: NodeJS.Timeout | undefined
    const take = () => {
      const taken = window
      window = undefined
      clearTimeout(timer)
      return taken
    }
    const reveal = () => {
      clearTimeout(timer)
      if (window) grant.reveal(window)
    }
    window.on('closed', take)
    return {
      key: record.key,
      current: () => window,
      take,
      reveal,
      revealAfterGrace() {
        clearTimeout(timer)
        timer = setTimeout(reveal, graceMs)
      },
    }
  }
}
