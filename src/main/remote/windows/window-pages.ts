import { windowEvents, windowPresets, type PendingReconnect } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../../desktop-context.ts'
import { bootSearch, remoteAddress } from '../../windows/app-windows.ts'
import { connectionOfPage, type RemoteBinding } from '../../windows/first-load.ts'
import { loadWindowPage } from '../../windows/load-window-page.ts'
import { isTrustedLocalUrl } from '../../windows/outside-addresses.ts'
import { isRoute, localConnection, rootRoute } from '../../windows/window-record.ts'

/** Takes windows from the pages of one machine to those of another. */
export function createWindowPages({
  windows,
  tracker,
  logger,
}: Pick<DesktopContext, 'windows' | 'tracker' | 'logger'>) {
  const log = logger.child('remote-windows')
  const preset = ({ page }: ShellWindow, binding: RemoteBinding | undefined, pending?: PendingReconnect) => {
    page.preset(windowPresets.bindingKind, binding ? 'remote' : 'local')
    page.preset(windowPresets.connection, connectionOfPage(binding))
    page.preset(windowPresets.pendingReconnect, pending)
  }
  /** The browser's own error page has none, and the window is to come back to where it was. */
  const routes = tracker.byWindowId<string>()
  windows.onOpened(({ window: { id, page }, route: first }) => {
    routes.set(id, first)
    page.on('committed', (url) => {
      const route = URL.parse(url)?.hash
      if (isRoute(route)) routes.set(id, route)
    })
  })

  return {
    routeOf: ({ id }: ShellWindow): string => routes.get(id) ?? rootRoute,
    showsLocalPage: ({ page }: ShellWindow) => isTrustedLocalUrl(page.url),
    /** The page of the server. `stillWanted` may refuse it to the last moment. */
    async showRemote(window: ShellWindow, binding: RemoteBinding, route: string, stillWanted = () => true) {
      const load = () => {
        preset(window, binding)
        return window.page.loadUrl(remoteAddress(binding, route))
      }
      await loadWindowPage(window, load, { log, stillWanted })
    },
    /** Shows this computer's page, with a screen that leads back to the host. */
    async showRecovery(window: ShellWindow, pending: PendingReconnect) {
      preset(window, undefined, pending)
      await windows.load(window, pending.postConnectRoute, bootSearch({ recovery: true }))
    },
    /** The recovery screen that the window shows learns more. */
    updateRecovery(window: ShellWindow, pending: PendingReconnect) {
      preset(window, undefined, pending)
      window.page.send(windowEvents.pendingReconnect, pending)
    },
    async showLocal(window: ShellWindow, route = rootRoute) {
      windows.setConnection(window, localConnection)
      preset(window, undefined)
      await windows.load(window, route)
    },
    /** The person works on in the page that lies under the recovery screen. */
    endRecovery(window: ShellWindow) {
      windows.setConnection(window, localConnection)
      preset(window, undefined)
      window.page.send(windowEvents.pendingReconnect, undefined)
    },
  }
}

export type WindowPages = ReturnType<typeof createWindowPages>
