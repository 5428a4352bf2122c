import type { PendingReconnect, ReconnectCause } from '#contract/desktop-channels/host-bridge.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../../desktop-context.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'
import type { ConnectProgress } from '../../windows/remote/connect-progress.ts'
import { logRecoveryDiagnostic } from '../../windows/remote/recovery-log.ts'
import type { SplashWindows } from '../../windows/remote/splash-windows.ts'
import type { ConnectionManager } from '../manager/connection-manager.ts'
import type { LandingReason, WaitEntry } from './connection-record.ts'
import type { WindowPages } from './window-pages.ts'

/** Where a window waits for the person to connect it again. */
interface RecoveryLanding {
  configId: string
  route: string
  error: string | undefined
  /** Under this one, the host's page is still there: it has unsaved work. */
  keptPage?: RemoteBinding | undefined
}

export interface RecoveryLandingPorts extends Pick<DesktopContext, 'tracker' | 'unsavedPages'> {
  manager: () => ConnectionManager
  pages: WindowPages
  progress: Pick<ConnectProgress<unknown>, 'clear'>
  splashes: Pick<SplashWindows, 'land'>
  /** The window with this id, as long as it is open. */
  find: (windowId: number) => ShellWindow | undefined
  log: ScopedLogger
}

/**
 * Gives windows that have lost their host a recovery screen, on which they wait for the person. A page with unsaved work
 * stays until that is dealt with; meanwhile the window may get its host back, and goes on in that page.
 */
export function createRecoveryLandings({
  tracker,
  unsavedPages,
  manager,
  pages,
  progress,
  splashes,
  find,
  log,
}: RecoveryLandingPorts) {
  const landings = tracker.byWindowId<RecoveryLanding>()
  /** Windows that have lost their host, and whose page stays until its unsaved work is dealt with. */
  const keeping = tracker.windowIds()

  async function showRecovery(window: ShellWindow, pending: PendingReconnect): Promise<void> {
    const { configId, postConnectRoute: route, detail: error } = pending
    landings.set(window.id, { configId, route, error })
    const diagnose = (outcome: string, err?: unknown) =>
      logRecoveryDiagnostic({ windowId: window.id, stage: 'landing', outcome, error: err }, log)
    await pages.showRecovery(window, pending).then(
      () => diagnose('landed'),
      (err: unknown) => {
        log.warn('reconnect landing: loading the local page failed', { err })
        diagnose('navigation-failed', err)
      },
    )
  }

  async function land(window: ShellWindow, landing: RecoveryLanding, cause?: ReconnectCause): Promise<void> {
    landings.set(window.id, landing)
    if (keeping.has(window.id)) return
    const replaceable = unsavedPages.untilReplaceable(window)
    if (!replaceable) return showRecovery(window, pendingOf(landing, cause))
    keeping.add(window.id)
    await replaceable
    keeping.delete(window.id)
    // The window may have its host back by now, or show something else.
    const current = landings.get(window.id)
    if (current) await showRecovery(window, pendingOf(current, cause))
  }

  function pendingOf({ configId, route, error }: RecoveryLanding, cause?: ReconnectCause): PendingReconnect {
    const name = manager().findSaved(configId)?.name
    return {
      configId,
      postConnectRoute: route,
      ...(cause && { cause }),
      ...(error !== undefined && { detail: error.slice(0, maxDetailLength) }),
      ...(name && { name }),
    }
  }

  /** Replaces a window that can't follow its connection. Answers the one that took its place. */
  function landWindowSafely(
    windowId: number,
    configId: string,
    entry: WaitEntry,
    { error, cause }: LandingReason,
  ): number | undefined {
    if (entry.surface === 'splash') return splashes.land(windowId, error)?.id
    const window = find(windowId)
    if (!window) return undefined
    progress.clear(windowId)
    const known = landings.get(windowId)
    if (entry.surface === 'recovery' && known?.configId === configId && pages.showsLocalPage(window)) {
      if (error !== undefined || cause !== undefined) {
        landings.set(windowId, { ...known, error })
        pages.updateRecovery(window, pendingOf({ ...known, error }, cause))
      }
      return undefined
    }
    const [route, keptPage] =
      entry.surface === 'remote' ? [pages.routeOf(window), entry.previous] : [entry.postConnectRoute]
    void land(window, { configId, route, error, keptPage }, cause)
    void manager().disconnect(windowId)
    return undefined
  }

  /** Windows that lost the same host come along when one of them has it again. */
  function follow(configId: string): void {
    const { records } = manager()
    for (const [windowId, { keptPage: previous, ...landing }] of landings) {
      const isWanted = landing.error !== undefined || previous !== undefined
      if (landing.configId !== configId || !isWanted || records.waitingOn(windowId)) continue
      const entry = previous
        ? ({ surface: 'remote', previous } as const)
        : ({ surface: 'recovery', postConnectRoute: landing.route } as const)
      records.wait(windowId, configId, entry)
    }
  }

  /** What the page belonged to that the window has kept of this host. */
  function keptPageOf({ id }: ShellWindow, configId: string): RemoteBinding | undefined {
    const landing = landings.get(id)
    return landing?.configId === configId ? landing.keptPage : undefined
  }

  return {
    has: (windowId: number) => landings.has(windowId),
    /** Where the page of a window that waits is to go once it has its host again. */
    routeOf: (windowId: number) => landings.get(windowId)?.route,
    keptPageOf,
    land,
    landWindowSafely,
    showRecovery,
    follow,
    /** Opens a window that begins on the recovery screen. */
    begin(
      landing: RecoveryLanding,
      cause: ReconnectCause,
      open: (pending: PendingReconnect) => ShellWindow,
    ): ShellWindow {
      const window = open(pendingOf(landing, cause))
      landings.set(window.id, landing)
      return window
    },
    /** The window has its host again, or is to show something else. */
    end: (windowId: number) => void landings.delete(windowId),
  }
}

/** The longest detail that the page's bridge takes. */
const maxDetailLength = 2000
