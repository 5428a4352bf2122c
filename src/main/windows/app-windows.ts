import { windowEvents, windowPresets } from '#contract/desktop-channels/host-bridge.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow, WindowOptions } from '#platform/window.ts'
import { startWindowLoad, type RemoteBinding, type WindowCreationOptions } from './first-load.ts'
import { launchFocusGrant } from './launch-focus-grant.ts'
import { loadWindowPage } from './load-window-page.ts'
import { keepOnOwnPages, showsRemotePage } from './outside-addresses.ts'
import { createRestoreSplashes, type RestoreSplash } from './restore-splash.ts'
import { readShownTarget, routeOf } from './shown-target.ts'
import { targetReveal, type RevealTarget, type ShownInfo, type TargetReveal } from './target-reveal.ts'
import { windowPicker, type WindowPicker } from './window-picker.ts'
import {
  centredOn,
  localConnection,
  placeRestoredWindow,
  type WindowConnection,
  type WindowRecord,
} from './window-record.ts'
import type { WindowRegistry } from './window-registry.ts'
import type { WindowTracker } from './window-tracker.ts'

export interface AppWindowsOptions {
  shell: Shell
  tracker: WindowTracker
  registry: WindowRegistry
  logger: ScopedLogger
  /** Gives every document its bridge to the main process. */
  bridgeScript: string
  /** What documents find in that bridge, by name. */
  presets: () => Record<string, unknown>
  /** Tells the person that no page can be shown. */
  onLoadFailed?: (window: ShellWindow, err: unknown) => void
}

/** The windows of the user interface. */
export interface AppWindows {
  open(options?: WindowCreationOptions): ShellWindow
  openRestoreSplash(record: WindowRecord, configId: string, ephemeral?: boolean): RestoreSplash
  /** Brings back what was open; always at least one window. */
  restore(records: readonly WindowRecord[]): void
  /** Takes an existing window to a local route. */
  load(window: ShellWindow, route: string): Promise<void>
  bringToFront(window: ShellWindow): void
  picker: WindowPicker
  targets: TargetReveal
}

/** A second window does not hide the first. */
const cascadeStep = 28
/** A target that its page took longer for would surprise the person. */
const targetHoldMs = 15_000
/** A page that dies again within this time will not live. */
const revivalMs = 10_000

export function createAppWindows(options: AppWindowsOptions): AppWindows {
  const { shell, tracker, registry, logger, bridgeScript, presets } = options
  const grant = launchFocusGrant()
  const connections = tracker.byWindowId<WindowConnection>()
  const shown = tracker.byWindowId<ShownInfo>()
  let focusedIds: number[] = []
  tracker.onClosed(({ window, windowId }) => {
    focusedIds = focusedIds.filter((id) => id !== windowId)
    grant.forget(window)
    targets.forget(windowId)
  })

  const hostOf = ({ id }: ShellWindow) => {
    const connection = connections.get(id)
    return connection?.kind === 'remote' ? connection.configId : connection?.kind
  }
  const showsTask = ({ id }: ShellWindow, taskId: string) => shown.get(id)?.taskId === taskId
  const bringToFront = (window: ShellWindow) => {
    window.show()
    window.focus()
  }
  const loadLocal = ({ page }: ShellWindow, route = '', search = '') =>
    page.loadFile('index.html', { hash: route, search })

  const picker = windowPicker({
    windows: shell.windows,
    focusedIds: () => focusedIds,
    isPickable: (window) => !window.destroyed && connections.has(window.id),
    hostOf,
    showsTask,
  })
  const targets = targetReveal({
    shown,
    isLoading: ({ page }) => page.loading,
    send(window: ShellWindow, target: RevealTarget) {
      const route = routeOf(target)
      if (route) app.load(window, route).catch((err: unknown) => logger.warn('a target could not be shown', { err }))
    },
    now: Date.now,
    holdMs: targetHoldMs,
    sourceOf: hostOf,
    canShow: ({ page }) => !page.crashed,
    windowPicker: picker,
    showsTask,
    bringToFront,
  })

  const place = (restored: WindowRecord | undefined) => {
    if (restored) return placeRestoredWindow(restored, shell.displays())
    const bounds = centredOn(shell.primaryDisplay())
    const taken = new Set(shell.windows().map((window) => window.normalBounds().x))
    while (taken.has(bounds.x)) {
      bounds.x += cascadeStep
      bounds.y += cascadeStep
    }
    return { bounds, isMaximized: false, isFullScreen: false }
  }

  const followPage = (window: ShellWindow) => {
    const { page } = window
    let revivedAt = -Infinity
    page.on('committed', (url, isSameDocument) => {
      if (!isSameDocument) targets.documentReplaced(window)
      targets.reportShown(window, readShownTarget(url))
    })
    page.on('loaded', () => targets.loadSettled(window))
    page.on('gone', (reason) => {
      logger.error('a page died', { windowId: window.id, reason })
      if (performance.now() - revivedAt < revivalMs) return
      revivedAt = performance.now()
      page.loadUrl(page.url).catch((err: unknown) => options.onLoadFailed?.(window, err))
    })
  }

  const open = (given: WindowCreationOptions = {}) => {
    const { restoreFrom, holdShow = false, takeLaunchFocus = false, ephemeral } = given
    const connection = restoreFrom?.connection ?? localConnection
    const { takeFocus } = grant.claim({ restored: restoreFrom !== undefined, isMainWindow: true, takeLaunchFocus })
    const { bounds, isMaximized, isFullScreen } = place(restoreFrom)
    const creation: WindowOptions = { bounds, show: !holdShow, bridgeScript }
    const window = shell.createWindow(creation)
    connections.set(window.id, connection)
    tracker.track(window)
    keepOnOwnPages(window, shell.open, logger)
    followPage(window)
    window.on('focus', () => {
      focusedIds = [window.id, ...focusedIds.filter((id) => id !== window.id)]
      window.page.send(windowEvents.focused)
    })
    if (isFullScreen) window.setFullScreen(true)
    else if (isMaximized) window.maximize()

    const { page } = window
    page.preset(windowPresets.bindingKind, given.targetBinding ? 'remote' : 'local')
    for (const [name, value] of Object.entries(presets())) page.preset(name, value)

    const log = (label: string, err: unknown) => logger.warn('a page did not load', { label, windowId: window.id, err })
    startWindowLoad(given, {
      ...(!ephemeral && {
        attachPersistence: (from) => registry.attach(window, { ...from, ...(restoreFrom && { key: restoreFrom.key }) }),
      }),
      holdSavedRoute: (persistence) => persistence.holdRoute(),
      rememberPendingReconnect: (pending) => page.preset(windowPresets.pendingReconnect, pending),
      loadRemote: (binding, route) =>
        void page.loadUrl(remoteAddress(binding, route)).catch((err) => log('remote first load', err)),
      loadLocal: (route, search) => loadLocal(window, route, search),
      loadReported: (label, load) =>
        void load.catch((err: unknown) => {
          log(label, err)
          if (!window.destroyed) options.onLoadFailed?.(window, err)
        }),
      loadBestEffort: (label, load) => void load.catch((err) => log(label, err)),
      bootSearch: (mode) => `?mode=${'recovery' in mode ? 'recovery' : 'restoring'}`,
    })

    const show = grant.showOnce(window, holdShow, () => {
      window.show()
      if (takeFocus) window.focus()
    })
    show('created')
    return window
  }

  const app: AppWindows = {
    open,
    openRestoreSplash: createRestoreSplashes(open, grant),
    restore(records) {
      // The most recent one stands last. It gets the keyboard, which every window takes as it opens.
      const [latest = open(), ...others] = records.toReversed().map((record) => open({ restoreFrom: record }))
      if (others.length === 0) return
      const opened = [latest, ...others].map((window) => window.opened)
      void Promise.allSettled(opened).then(() => latest.focus())
    },
    load: (window, route) =>
      showsRemotePage(window)
        ? loadWindowPage(window, () => loadLocal(window, route), { log: logger })
        : loadLocal(window, route),
    bringToFront,
    picker,
    targets,
  }
  return app
}

function remoteAddress({ baseUrl, token }: RemoteBinding, route: string): string {
  const address = new URL('/', baseUrl)
  address.searchParams.set('token', token)
  address.hash = route
  return address.href
}
