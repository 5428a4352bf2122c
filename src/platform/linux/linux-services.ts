/*
 * Joins the session bus and, under X11, the display, and gathers what they offer into one set of
 * services. What can't be had is null, so callers check each service before use.
 */
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { DesktopServices } from '../desktop-services.ts'
import { programId } from '../program-id.ts'
import { createLauncherBadge } from './launcher-badge.ts'
import { createNotifications } from './notifications.ts'
import { createPortalHotkeys } from './portal-hotkeys.ts'
import { connectSessionBus, type SessionBus } from './session-bus.ts'
import { createStatusNotifier } from './status-notifier.ts'
import { createX11Hotkeys } from './x11-hotkeys.ts'

export async function joinLinuxServices(logger: ScopedLogger, env = process.env): Promise<DesktopServices> {
  // Wayland lets nobody grab keys, though it may bring an X11 display for older programs.
  const isX11 = Boolean(env.DISPLAY && !env.WAYLAND_DISPLAY)
  // The two don't depend on each other: without a bus the X11 hotkeys remain. The portal is asked
  // only outside X11, not as a second try when grabbing is unavailable there.
  const [bus, x11Hotkeys] = await Promise.all([
    connectSessionBus(logger),
    isX11 ? createX11Hotkeys(env.DISPLAY!, logger) : null,
  ])
  return {
    ...(bus ? await joinBus(bus, logger) : { tray: null, notify: null, setLauncherCount: null }),
    hotkeys: x11Hotkeys ?? (bus && !isX11 ? await createPortalHotkeys(bus, programId, logger) : null),
    // Ends both connections; either may be missing.
    async close() {
      x11Hotkeys?.close()
      await bus?.close()
    },
  }
}

async function joinBus(
  bus: SessionBus,
  logger: ScopedLogger,
): Promise<Pick<DesktopServices, 'tray' | 'notify' | 'setLauncherCount'>> {
  const [notify, setLauncherCount] = await Promise.all([
    createNotifications(bus, programId, logger),
    createLauncherBadge(bus, programId),
  ])
  // The tray is a function, so no icon appears until somebody calls it with images.
  return { notify, setLauncherCount, tray: (images) => createStatusNotifier({ bus, title: 'Orvane', logger }, images) }
}
