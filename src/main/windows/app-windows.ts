/*
 * Opens the app's windows and keeps, by window id, what each one is, which machine it shows and
 * what its page shows. Main, overlay and launcher windows pass through `create`, which settles
 * kind, connection and place, wires page events and presets, announces the window and then starts
 * its first load. The maps from the tracker and the list of recently focused ids feed the picker
 * and the target reveal, which choose an open window for a request. When none fits, the show and
 * reopen methods open a new one from what the registry remembers.
 */
import { randomUUID } from 'node:crypto'
import { targetHoldMs, windowEvents, windowPresets } from '#contract/desktop-channels/host-bridge.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { Events } from '#platform/events.ts'
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import { connectionOfPage, startWindowLoad, type RemoteBinding, type WindowCreationOptions } from './first-load.ts'
import { launchFocusGrant } from './launch-focus-grant.ts'
import { loadWindowPage } from './load-window-page.ts'
import { showsRemotePage } from './outside-addresses.ts'
import { placeWindow } from './place-window.ts'
import { defaultWindowRecord, type WindowPlace } from './placement.ts'
import { createRestoreSplashes, type RestoreSplash } from './restore-splash.ts'
import { readShownTarget, routeOf } from './shown-target.ts'
import type { SystemDarkTracker } from './system-dark.ts'
import { targetReveal, type RevealTarget, type ShownInfo, type TargetReveal } from './target-reveal.ts'
import { attachWindowEvents } from './window-events.ts'
import { windowPicker, type WindowPicker } from './window-picker.ts'
import { localConnection, overlayKindOf, rootRoute, type WindowConnection, type WindowRecord } from './window-record.ts'
import type { WindowRegistry } from './window-registry.ts'
import type { WindowTracker } from './window-tracker.ts'
import type { ZoomController } from './zoom.ts'

export interface AppWindowsOptions {
  shell: Shell
  tracker: WindowTracker
  registry: WindowRegistry
  zoom: ZoomController
  systemDark: SystemDarkTracker
  logger: ScopedLogger
  /** Gives every document its bridge to the main process. */
  bridgeScript: string
  /** What documents find in that bridge, by name. */
  presets: () => Record<string, unknown>
  /**
   * May return undefined; `showMain` then goes on to reopen a local window.
   */
  reopenOnRemote: (configId: string, route: string | undefined) => ShellWindow | undefined
}

/**
 * `create` derives main or overlay from the first route. Launcher is set only through
 * `openLauncher`, whatever the route.
 */
export type AppWindowKind = 'main' | 'overlay' | 'launcher'

/**
 * The stored object itself goes to the `onOpened` listeners. `setConnection` changes `connection`
 * in place, so a listener that keeps the object sees the new one, while `route` stays the first
 * route.
 */
export interface OpenedAppWindow {
  window: ShellWindow
  kind: AppWindowKind
  connection: WindowConnection
  /** The route that the window opens with. */
  route: string
}

/** The windows of the user interface. */
export interface AppWindows {
  /** The route says whether it is a main or an overlay window. */
  open: (options?: WindowCreationOptions) => ShellWindow
  /** The last one gets the keyboard. */
  openAll: (windows: readonly WindowCreationOptions[]) => void
  /** Opens a local main window where the last one was, on what that showed. */
  reopenLastWindow: () => ShellWindow
  openRestoreSplash: (record: WindowRecord, configId: string, ephemeral?: boolean) => RestoreSplash
  /** Shows the launcher. There is only one, and it is never remembered. */
  openLauncher(): ShellWindow
  launcher(): ShellWindow | undefined
  /** The main window that the person used last. */
  main: () => ShellWindow | undefined
  /** Brings the main window to the front; without one, the last comes back. */
  showMain(): ShellWindow
  /** Shows a task or session of this computer in the window that suits it, or in a new one. */
  showTarget(target: RevealTarget): ShellWindow
  list(kind?: AppWindowKind): ShellWindow[]
  kindOf(window: ShellWindow): AppWindowKind | undefined
  /** Names the machine whose back end the window shows: this one, or a saved connection. */
  machineOf(window: ShellWindow): string | undefined
  /** @uncalled */
  connectionOf(window: ShellWindow): WindowConnection | undefined
  /**
   * Does nothing for a window that was not opened here. `onMoved` listeners hear of it only when
   * the machine differs, not on each new connection object.
   */
  setConnection(window: ShellWindow, connection: WindowConnection): void
  shows(window: ShellWindow): ShownInfo | undefined
  /** Hears of each window before its first page loads. */
  onOpened(listener: (opened: OpenedAppWindow) => void): () => void
  /** Hears of each window that is to show another machine from now on, as `machineOf` names them. */
  onMoved(listener: (windowId: number, previous: string | undefined, next: string | undefined) => void): () => void
  /** Takes an existing window to a local route. `search` comes before the `#`. */
  load(window: ShellWindow, route: string, search?: string): Promise<void>
  bringToFront: (window: ShellWindow) => void
  picker: WindowPicker
  targets: TargetReveal
}

/** The name of this computer, where `machineOf` names others. */
export const localMachine = 'local'

const launcherSearch = '?mode=launcher'

export function createAppWindows(options: AppWindowsOptions): AppWindows {
  const { shell, tracker, registry, zoom, systemDark, logger, bridgeScript, presets } = options
  const grant = launchFocusGrant()
  const events = new Events<{
    opened: [opened: OpenedAppWindow]
    moved: [windowId: number, previous: string | undefined, next: string | undefined]
  }>()
  const known = tracker.byWindowId<OpenedAppWindow>()
  const shown = tracker.byWindowId<ShownInfo>()
  // Most recently focused first, each id once.
  let focusedIds: number[] = []
  // `targets` is declared further down, so this handler must not run before the set-up below has
  // finished.
  tracker.onClosed(({ window, windowId }) => {
    focusedIds = focusedIds.filter((id) => id !== windowId)
    grant.forget(window)
    targets.forget(windowId)
  })

  const kindOf = ({ id }: ShellWindow) => known.get(id)?.kind
  // Without a kind, each window is compared with its own kind, so all of them pass.
  const list = (kind?: AppWindowKind) =>
    [...known.values()].filter((each) => each.kind === (kind ?? each.kind)).map(({ window }) => window)
  // A remote connection gives its `configId`, a local one gives 'local', and a window that is not
  // known gives undefined.
  const machineOf = ({ id }: ShellWindow) => {
    const connection = known.get(id)?.connection
    return connection?.kind === 'remote' ? connection.configId : connection && localMachine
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
    // Passed as a function because each focus or close puts a new array in place; a picker holding
    // the array itself would go on with an old order.
    focusedIds: () => focusedIds,
    isPickable: (window) => !window.destroyed && kindOf(window) === 'main',
    hostOf: machineOf,
    showsTask,
  })
  const targets = targetReveal({
    shown,
    // A page without an address has nothing to show yet, so it counts as loading even while
    // `loading` is false.
    isLoading: ({ page }) => page.loading || page.url === '',
    send: ({ page }, target) => page.send(windowEvents.showTarget, target),
    now: Date.now,
    holdMs: targetHoldMs,
    sourceOf: machineOf,
    canShow: ({ page }) => !page.crashed,
    windowPicker: picker,
    showsTask,
    bringToFront,
  })

  const create = (given: WindowCreationOptions, isLauncher: boolean) => {
    const { restoreFrom, initialRoute, holdShow = false, takeLaunchFocus = false, ephemeral } = given
    // A remembered route wins over a given one, and the root route is the fallback.
    // `startWindowLoad` picks in the same order, so the kind found here fits the route that is
    // recorded.
    const firstRoute = restoreFrom?.route ?? initialRoute ?? rootRoute
    const overlayKind = overlayKindOf(firstRoute)
    const kind = isLauncher ? 'launcher' : overlayKind ? 'overlay' : 'main'
    const connection = restoreFrom?.connection ?? given.connection ?? localConnection
    const restored = restoreFrom !== undefined
    const { takeFocus } = grant.claim({ restored, isMainWindow: kind === 'main', takeLaunchFocus })
    // Looked up before the new window exists, since that one may take the focus from its opener.
    const opener = list().find(({ focused }) => focused)

    let place: WindowPlace | undefined
    const window: ShellWindow = shell.createWindow({
      // The callback reads `window`, so the shell has to call it after `createWindow` has
      // returned. By then the new window is in `known` too, and must be filtered out so that it is
      // not placed relative to itself.
      bounds() {
        const others = list().filter((other) => other !== window)
        const placedKind = isLauncher ? 'launcher' : (overlayKind ?? 'main')
        place = placeWindow({ restoreFrom, kind: placedKind, opener, others, zoom: zoom.get() }, shell, registry)
        return place.bounds
      },
      show: !holdShow,
      bridgeScript,
      extraArgs: systemDark.windowArguments(),
      zoomFactor: zoom.webPreferences().zoomFactor,
    })
    // `place` is filled in by `bounds`, so it is read only once the window has opened. Full screen
    // comes first: a place with both flags set is not maximised here.
    window.opened.then(
      () => (place?.fullscreen ? window.setFullScreen(true) : place?.maximize && window.maximize()),
      // The window tells of that itself, and closes.
      () => {},
    )
    const opened: OpenedAppWindow = { window, kind, connection, route: firstRoute }
    // Registered before the rest is wired, because `kindOf` and `machineOf` find nothing for a
    // window that is missing here, and the zoom asks for the kind.
    known.set(window.id, opened)
    tracker.track(window)
    zoom.attachWindow(window, { reapplyOnResize: false })
    systemDark.attach(window)
    attachWindowEvents(window, {
      // Moves the id to the front without leaving a second copy: with [3, 1, 2], focus on window 2
      // gives [2, 3, 1].
      onFocus: () => void (focusedIds = [window.id, ...focusedIds.filter((id) => id !== window.id)]),
    })

    const { page } = window
    // A change of route inside the same document only updates what is shown. A new document is
    // first announced as a replacement, and then its own address is read.
    page.on('committed', (url, isSameDocument) => {
      if (!isSameDocument) targets.documentReplaced(window)
      targets.reportShown(window, readShownTarget(url))
    })
    page.on('loaded', () => targets.loadSettled(window))
    page.preset(windowPresets.bindingKind, given.targetBinding ? 'remote' : 'local')
    page.preset(windowPresets.connection, connectionOfPage(given.targetBinding))
    for (const [name, value] of Object.entries(presets())) page.preset(name, value)
    // Comes before `startWindowLoad`, so a listener can still add page handlers that catch the
    // first load.
    events.emit('opened', opened)

    // Failures that arrive after the window is gone are dropped.
    const log = (level: 'error' | 'warn', label: string) => (err: unknown) => {
      if (!window.destroyed) logger[level]('a page did not load', { label, windowId: window.id, err })
    }
    startWindowLoad(given, {
      ...(!ephemeral && {
        // An ephemeral window lacks this hook, so `startWindowLoad` gets no persistence and has no
        // saved route to hold. For the others, the route and connection in `from` override those
        // of the record.
        attachPersistence(from) {
          const record = restoreFrom ?? newRecord(from.connection)
          return registry.attach(window, { ...record, ...from }, restored)
        },
      }),
      holdSavedRoute: (persistence) => persistence.holdRoute(),
      rememberPendingReconnect: (pending) => page.preset(windowPresets.pendingReconnect, pending),
      loadRemote: (binding, route) =>
        void page.loadUrl(remoteAddress(binding, route)).catch(log('warn', 'remote first load')),
      // The launcher's own search replaces whatever `startWindowLoad` passes, since the page
      // learns its mode from there.
      loadLocal: (route, search) => loadLocal(window, route, isLauncher ? launcherSearch : search),
      loadReported: (label, load) => void load.catch(log('error', label)),
      loadBestEffort: (label, load) => void load.catch(log('warn', label)),
      bootSearch,
    })

    // The keyboard is taken after the window is shown, and only if the claim made above allowed
    // it.
    const show = grant.showOnce(window, holdShow, () => {
      window.show()
      if (takeFocus) window.focus()
    })
    show('created')
    return window
  }

  // A new id each time gives the window a record of its own, though it starts from the latest
  // window state.
  const newRecord = (connection: WindowConnection) =>
    defaultWindowRecord(randomUUID(), connection, registry.latestWindowState(), shell.primaryDisplay())
  const open = (given: WindowCreationOptions = {}) => create(given, false)
  // Gives undefined when the last target was local, when there is none, or when the remote side
  // opens nothing.
  const reopenOnLastMachine = () => {
    const { connection, route } = registry.targetToReopen() ?? {}
    return connection?.kind === 'remote' ? options.reopenOnRemote(connection.configId, route) : undefined
  }
  // With a remembered state the window opens as a restored one, to get its old place, and
  // therefore has to ask for the launch focus explicitly. Without one it opens as a plain new
  // window.
  const reopenOn = (route: string) =>
    registry.latestWindowState()
      ? open({ restoreFrom: { ...newRecord(localConnection), route }, takeLaunchFocus: true })
      : open({ initialRoute: route })

  const app: AppWindows = {
    open,
    openAll(windows) {
      // Every window takes the keyboard as it opens, and the most recent one is to be painted first.
      const opened = windows.toReversed().map((given) => open(given))
      // For [A, B, C] the windows open as C, B, A, so `opened[0]` is C, the last one given.
      // `allSettled` waits for each window and still moves the focus when one of them fails to
      // open.
      if (opened.length > 1) void Promise.allSettled(opened.map((each) => each.opened)).then(() => opened[0]!.focus())
    },
    reopenLastWindow() {
      // The route of a remote target is not used for a local window; that case, an empty route and
      // a missing target all end at the root route.
      const target = registry.targetToReopen()
      grant.resetGrant()
      return reopenOn((target?.connection.kind === 'local' && target.route) || rootRoute)
    },
    openRestoreSplash: createRestoreSplashes(open, grant),
    openLauncher() {
      const launcher = app.launcher()
      if (launcher) bringToFront(launcher)
      return launcher ?? create({ ephemeral: true }, true)
    },
    launcher: () => list('launcher')[0],
    main: () => picker.mostRecentWhere(() => true),
    showMain() {
      const main = app.main()
      if (main) bringToFront(main)
      // Tries an open main window, then the remote machine used last, and then a local window. The
      // last step always opens one, so the result is never undefined.
      return main ?? reopenOnLastMachine() ?? app.reopenLastWindow()
    },
    showTarget(target) {
      const window = targets.reveal(target, localMachine)
      if (window) return window
      grant.resetGrant()
      return reopenOn(routeOf(target))
    },
    list,
    kindOf,
    machineOf,
    connectionOf: ({ id }) => known.get(id)?.connection,
    setConnection(window, connection) {
      const opened = known.get(window.id)
      if (!opened) return
      // Has to be read before the assignment below, because `machineOf` looks at the same object.
      // Moving from configuration 'a' to another connection with `configId` 'a' updates the
      // registry but emits nothing.
      const previous = machineOf(window)
      opened.connection = connection
      registry.setConnection(window, connection)
      const next = machineOf(window)
      if (next !== previous) events.emit('moved', window.id, previous, next)
    },
    shows: ({ id }) => shown.get(id),
    onOpened: (listener) => events.on('opened', listener),
    onMoved: (listener) => events.on('moved', listener),
    // A window on a remote page goes through `loadWindowPage`, which is given the local load as a
    // callback; one that is already local loads directly.
    load: (window, route, search) =>
      showsRemotePage(window)
        ? loadWindowPage(window, () => loadLocal(window, route, search), { log: logger })
        : loadLocal(window, route, search),
    bringToFront,
    picker,
    targets,
  }
  return app
}

/**
 * Gives `?mode=recovery` or `?mode=restoring`, with the question mark included, as `loadLocal`
 * takes it.
 */
export const bootSearch = (mode: { recovery: true } | { restoring: true }): string =>
  `?mode=${'recovery' in mode ? 'recovery' : 'restoring'}`

/**
 * Resolving '/' drops any path and query of `baseUrl`. The token is encoded as a query value, so
 * 'a b' becomes `a+b`; the route may come with or without its `#`, and an empty one leaves no
 * fragment.
 */
export function remoteAddress({ baseUrl, token }: RemoteBinding, route: string): string {
  const address = new URL('/', baseUrl)
  address.searchParams.set('token', token)
  address.hash = route
  return address.href
}
