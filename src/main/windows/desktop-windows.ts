/*
 * Builds the objects that the windows share and connects them to the settings database and the
 * shell. Zoom and darkness are read from the database at start and written back on change. The
 * parts refer to each other through callbacks, so the order of creation matters.
 */
import { finiteNumberOf } from '#common/json/read.ts'
import { windowPresets } from '#contract/desktop-channels/host-bridge.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { createAppWindows, type AppWindowsOptions } from './app-windows.ts'
import { systemDarkTracker } from './system-dark.ts'
import { createWindowRegistry } from './window-registry.ts'
import { createWindowTracker } from './window-tracker.ts'
import { zoomController } from './zoom.ts'

const zoomKey = 'window.zoomFactor'
const systemDarkKey = 'window.systemDark'

/** The windows, and what they share and remember: places, zoom, the desktop's darkness. */
export function createDesktopWindows(
  desktop: Pick<DesktopContext, 'shell' | 'root' | 'state' | 'logger'>,
  { bridgeScript, presets }: Pick<AppWindowsOptions, 'bridgeScript' | 'presets'>,
): Pick<DesktopContext, 'tracker' | 'windows' | 'zoom' | 'systemDark'> {
  const { shell, root, state } = desktop
  const { db } = root
  const logger = desktop.logger.child('windows')
  // Values are stored as JSON because they are read back parsed. A change that comes after the
  // database has closed is dropped instead of failing.
  const store = (key: string, value: unknown) => {
    if (!db.isClosed()) db.setSetting(key, JSON.stringify(value))
  }

  const tracker = createWindowTracker()
  const registry = createWindowRegistry({ db, displays: shell.displays, logger })
  state.windowState = registry
  shell.onDisplaysChanged(() => registry.savedDisplayReturned())

  const zoom = zoomController({
    windows: shell.windows,
    persist: (factor) => store(zoomKey, factor),
    // `windows` is assigned further down, so this must not be called before `createAppWindows` has
    // returned.
    isChromeless: (window) => windows.kindOf(window) === 'launcher',
    onApplied: ({ page }, factor) => page.preset(windowPresets.zoom, factor),
  })
  // A missing or non-numeric setting starts at factor 1.
  zoom.seed(finiteNumberOf(db.getSettingParsed(zoomKey)) ?? 1)

  // Settled by the first page that loads in any window; later loads change nothing. Darkness
  // timers start their delay only then, and `unref` keeps them from holding the process open.
  const firstWindow = Promise.withResolvers<void>()
  const systemDark = systemDarkTracker({
    theme: shell.theme,
    windows: shell.windows,
    remembered: {
      read() {
        const stored = db.getSettingParsed(systemDarkKey)
        return typeof stored === 'boolean' ? stored : undefined
      },
      write: (isDark) => store(systemDarkKey, isDark),
    },
    // Only a page learns what the desktop says.
    setTimer: (run, delayMs) => void firstWindow.promise.then(() => setTimeout(run, delayMs).unref()),
    platform: process.platform,
  })

  const windows = createAppWindows({
    shell,
    tracker,
    registry,
    zoom,
    systemDark,
    logger,
    bridgeScript,
    // Looked up at each call, so the handler may be put on `state` after this set-up.
    reopenOnRemote: (configId, route) => state.reopenOnRemote?.(configId, route),
    presets: () => ({ ...presets(), [windowPresets.zoom]: zoom.get() }),
  })
  windows.onOpened(({ window }) => window.page.on('loaded', firstWindow.resolve))
  return { tracker, windows, zoom, systemDark }
}
