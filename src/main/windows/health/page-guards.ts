import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../../desktop-context.ts'
import { bridgeRendererPerfConsole } from '../../start/page-diagnostics.ts'
import { guardNavigation, showsRemotePage } from '../outside-addresses.ts'
import { createFailedLoads, type RemoteRecovery } from '../remote/failed-loads.ts'
import { pageRedials, type PageHealth } from './page-redials.ts'
import { createPageIntact, watchPageHealth } from './watch-page-health.ts'

/** A page that dies again within this time will not live. */
const revivalMs = 10_000

export interface PageGuards {
  hasRemoteSenders: () => boolean
  presenceMayHaveChanged: () => void
  /** Whether the window's page still reaches its back end. */
  checkHealth: (window: ShellWindow) => Promise<PageHealth>
}

/** Keeps every window on its own page, and that page alive. An open local window is somebody who attends. */
export function installPageGuards(desktop: DesktopContext, remote: RemoteRecovery): PageGuards {
  const { shell, root, tracker, windows } = desktop
  const logger = desktop.logger.child('windows')
  const remoteSenderIds = tracker.webContentsIds()
  const pageIntact = createPageIntact(tracker.webContentsIds())
  const redials = pageRedials()
  shell.ipc.on(windowEvents.healthAnswer, (page, payload) => redials.acknowledge(page.id, payload))
  const failedLoads = createFailedLoads(desktop, remote)

  // Attendance starts the watching of repositories, which the first page must not wait for.
  let isStarted = false
  const presenceMayHaveChanged = () => {
    if (isStarted) root.attendance.presenceMayHaveChanged()
  }
  void desktop.afterStart.then(() => {
    root.attendance.addPresenceSource(() => windows.list().some((each) => !each.minimized && !showsRemotePage(each)))
    isStarted = true
    presenceMayHaveChanged()
  })
  tracker.afterClosed(presenceMayHaveChanged)

  const openOutside = (address: string) => {
    if (!address.startsWith('mailto:')) return void desktop.openBrowserUrl(address)
    shell.open.external(address).catch((err: unknown) => logger.warn('no mail program could be opened', { err }))
  }
  const reviveAfterCrash = ({ id: windowId, page }: ShellWindow) => {
    let revivedAt = -Infinity
    page.on('gone', (reason) => {
      logger.error('a page died', { windowId, reason })
      if (performance.now() - revivedAt < revivalMs) return
      revivedAt = performance.now()
      page.reload()
    })
  }

  // Whoever creates a window: one that is not watched would count as local.
  shell.onWindowCreated((window) =>
    watchPageHealth(window, {
      pageIntact,
      pageRedials: redials,
      remoteSenderIds,
      presenceMayHaveChanged,
      endPageLoadRetry: failedLoads.end,
      navigationLog: logger,
    }),
  )
  windows.onOpened((opened) => {
    const { window } = opened
    guardNavigation(window, {
      openOutside,
      isRecovering: remote.isRecovering,
      onBlockedDisconnectedNavigation: remote.onBlockedDisconnectedNavigation,
    })
    failedLoads.watch(opened)
    reviveAfterCrash(window)
    bridgeRendererPerfConsole(window, desktop.logger)
    window.on('focus', presenceMayHaveChanged)
  })

  return {
    hasRemoteSenders: () => remoteSenderIds.size > 0,
    presenceMayHaveChanged,
    checkHealth: async ({ page }) =>
      pageIntact.has(page.id)
        ? redials.request(page.id, (request) => page.send(windowEvents.healthRequest, request))
        : 'unhealthy',
  }
}
