/*
 * Holds one count and draws it on the program's icon in the way of the platform: a text on macOS,
 * a launcher count on Linux, an overlay per main window on Windows. New counts pass through
 * `show`, which draws only on a change, while `windowCreated` and `redraw` repeat the present
 * count on Windows alone.
 */
import type { Picture } from '#platform/picture.ts'
import type { App } from '#platform/services.ts'
import type { ShellWindow } from '#platform/window.ts'

export interface DockBadgeOptions {
  platform: NodeJS.Platform
  setDockBadge: App['setBadge']
  setLauncherCount: App['setLauncherCount']
  mainWindows: () => readonly ShellWindow[]
  isMainWindow: (window: ShellWindow) => boolean
  overlayImage: (count: number) => Picture
  describe: (count: number) => string
  debug: (message: string) => void
}

export interface DockBadge {
  update(count: number, enabled: boolean): void
  windowCreated(window: ShellWindow): void
  /** Draws the badge anew, after a change of the language or the desktop's colours. */
  redraw(): void
  /** Clears the badge for good. */
  dispose(): void
}

/** The count on the program's icon. */
export function updateDockBadge(options: DockBadgeOptions): DockBadge {
  const { platform, mainWindows, isMainWindow, overlayImage, describe, debug } = options
  // Holds windows weakly, so a closed one can be collected.
  const followed = new WeakSet<ShellWindow>()
  let shown = 0
  let isDisposed = false
  let isUnsupportedTold = false

  // At zero, the null picture and empty text take the overlay away.
  const drawOverlay = (window: ShellWindow) =>
    void window.setOverlay(shown > 0 ? overlayImage(shown) : null, shown > 0 ? describe(shown) : '')
  /** Windows forgets the overlay of a window that was hidden. */
  const follow = (window: ShellWindow) => {
    // `draw` comes by here for each window at each change; without this check the `show` listeners
    // would pile up.
    if (followed.has(window)) return
    followed.add(window)
    window.on('show', () => drawOverlay(window))
  }
  const draw = () => {
    if (platform === 'darwin') options.setDockBadge(shown > 0 ? `${shown}` : '')
    if (platform === 'linux' && !options.setLauncherCount(shown) && !isUnsupportedTold) {
      isUnsupportedTold = true
      debug('this desktop shows no launcher count; the app icon badge is not drawn')
    }
    if (platform === 'win32') {
      for (const window of mainWindows()) {
        follow(window)
        drawOverlay(window)
      }
    }
  }
  const show = (count: number) => {
    // `shown` starts at 0, so a first count of 0 draws nothing.
    if (isDisposed || count === shown) return
    shown = count
    draw()
  }

  return {
    update: (count, enabled) => show(enabled ? count : 0),
    windowCreated(window) {
      if (isDisposed || platform !== 'win32' || !isMainWindow(window)) return
      follow(window)
      // A hidden window gets its overlay from the `show` listener.
      if (window.visible) drawOverlay(window)
    },
    redraw() {
      if (!isDisposed && shown > 0 && platform === 'win32') mainWindows().forEach(drawOverlay)
    },
    dispose() {
      // Has to come before the flag, since `show` does nothing once that is set.
      show(0)
      isDisposed = true
    },
  }
}
