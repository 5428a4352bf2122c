import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { createApp } from '../app.ts'
import { createClipboard } from '../desktop/clipboard.ts'
import { createLinuxDialogs } from '../desktop/linux-dialogs.ts'
import { openInPersonsBrowser } from '../desktop/mac-applications.ts'
import { createMicrophone } from '../desktop/microphone.ts'
import { createOpener } from '../desktop/opener.ts'
import { claimScheme } from '../desktop/scheme.ts'
import { createScriptDialogs } from '../desktop/script-dialogs.ts'
import { joinDesktopServices, type DesktopServices } from '../desktop-services.ts'
import type { ShellDialogs } from '../dialogs.ts'
import { Events } from '../events.ts'
import { createSecrets } from '../secrets.ts'
import { localOrigin, type Shell } from '../shell.ts'
import { openUpdater } from '../updater/updater.ts'
import type { ShellWindow, WindowOptions } from '../window.ts'
import { watchBrowserWindows, type OpenedWindow } from './browser-windows.ts'
import { orderlyEnd, startBrowser, type Browser } from './browser.ts'
import { createChromiumGuests } from './chromium-guests.ts'
import { ChromiumWindow } from './chromium-window.ts'
import { chooseProfileFolder, findBrowser, readBrowserVersion } from './find-browser.ts'
import { createGpu } from './gpu.ts'
import { createIpc } from './ipc.ts'
import { showMessageWindow } from './message-window.ts'
import { createNoticeWorker, type NoticeWorker } from './notice-worker.ts'
import { showNotification } from './notify.ts'
import { createPageServer, nextDoor, type ServePage } from './page-server.ts'
import { createPermissions } from './permissions.ts'
import { Screens } from './screens.ts'
import { SiteZooms } from './site-zooms.ts'

export interface ChromiumShellOptions {
  version: string
  logger: ScopedLogger
  /** Answers for the files of the local pages, under `localOrigin`. */
  servePage: ServePage
  /** The browser to use; by default the best one of this machine. */
  browserPath?: string
  argv?: string[]
}

interface Running {
  browser: Browser
  notices: NoticeWorker
  close(): Promise<void>
  openWindow(): Promise<OpenedWindow>
  /** The browser ends now that its last window has closed. What it could not open, the next one does. */
  isRetired: () => boolean
}

/** After so long without windows, a browser is started for the next one. */
const restMs = 1_000
/** How long quitting waits for pages, and for notices to go. */
const lastWordsMs = 2_000
/**
 * A Linux desktop whose keyring is locked or missing would ask for its password before the first page. Our own pages have no
 * cookies to guard; those of other sites are kept by the browser for guests.
 */
const noKeyring = '--password-store=basic'

/** A shell whose windows are application windows of the machine's browser. */
export function createChromiumShell(options: ChromiumShellOptions): Shell {
  const { version, logger, servePage, argv = process.argv, browserPath = findBrowser() } = options
  const events = new Events<{ created: [window: ShellWindow]; allClosed: []; wanted: []; crashed: [reason: string] }>()
  const windows = new Map<number, ChromiumWindow>()
  const pages = () => [...windows.values()].map(({ page }) => page)
  const messageWindows = new Set<ChromiumWindow>()
  const allWindows = () => [...windows.values(), ...messageWindows]
  const findWindow = (targetId?: string) => allWindows().find((window) => window.targetId === targetId)
  const ipc = createIpc(logger)
  const server = createPageServer(servePage)
  const permissions = createPermissions()
  const screens = new Screens()
  const siteZooms = new SiteZooms()
  const switches: string[] = []
  const firstStart = Promise.withResolvers<Running>()
  let running: Promise<Running> | null = null
  /** A browser that goes with its last window keeps the profile until it has ended. */
  let retiring: Promise<void> | null = null
  /** The empty window that `start` opened, until somebody wants one. */
  let spare: { targetId?: string; opening: Promise<OpenedWindow> } | null = null
  let isStopping = false
  let badge = ''
  let lastId = 0
  let joining: Promise<void> | null = null
  let services: DesktopServices | null = null

  /** The icon in a Mac's Dock is the browser's, so each new one has to be told. */
  const drawBadge = ({ browser }: Running) =>
    void browser.session.send('Browser.setDockTile', { badgeLabel: badge }).catch(() => {})

  /** Pages hear of their own end, and store what was written last, but nothing of the browser's. So they end first. */
  const endWindows = async () => {
    const closing = allWindows().map((window) => new Promise<void>((resolve) => void window.on('closed', resolve)))
    for (const window of allWindows()) window.destroy()
    await Promise.race([Promise.all(closing), wait(lastWordsMs, undefined, { ref: false })])
  }

  const stop = async () => {
    isStopping = true
    const started = await running?.catch(() => null)
    await Promise.all([retiring, joining])
    if (started) await endWindows()
    await Promise.all([started?.close(), guests?.close(), services?.close()])
    server.close()
  }
  const app = createApp({
    version,
    argv,
    mayClose: () => [...windows.values()].every((window) => window.mayClose()),
    shutDown: stop,
  })

  const guests = browserPath
    ? createChromiumGuests({
        browserPath,
        folder: app.path('userData'),
        scaleFactor: () => Math.max(...screens.displays.map((display) => display.scaleFactor)),
      })
    : null

  const start = (firstDoor?: string) => {
    running ??= run(firstDoor).catch((err: unknown) => {
      running = null
      throw err
    })
    return running
  }

  const run = async (firstDoor: string | undefined): Promise<Running> => {
    if (!browserPath) {
      throw new Error(
        'Orvane shows its windows with a browser and found none. Install Chromium, Chrome, Edge or Brave.',
      )
    }
    await retiring
    const port = await server.listen()
    const profileFolder = chooseProfileFolder(browserPath, app.path('userData'))
    const browser = await startBrowser({
      path: browserPath,
      profileFolder,
      switches: [...switches, noKeyring, `--host-resolver-rules=${resolverRules(port)}`],
      firstPage: firstDoor,
    })
    const notices = createNoticeWorker(browser, join(profileFolder, 'orvane-notices'))
    const close = async () => {
      await Promise.race([notices.end(), wait(lastWordsMs, undefined, { ref: false })])
      await browser.close()
    }
    const endsWithWindows = firstDoor !== undefined && process.platform !== 'darwin'
    let isRetired = false
    /**
     * Ends the first browser with its last window. It has started with one, which is faster, and only a browser that
     * starts without any outlives its windows: the next one does. On a Mac, every browser stays until somebody quits
     * it.
     */
    const retire = () => {
      if (!endsWithWindows || isStopping) return
      isRetired = true
      running = null
      retiring = close().then(() => void (retiring = null))
      setTimeout(() => void (isStopping || start().catch(() => {})), restMs).unref()
    }
    void browser.ended.then((reason) => {
      if (isRetired) return
      // Its last window was closed while the next one was on its way, and it heard of that too late.
      const hasWindow = allWindows().some((window) => window.targetId)
      if (endsWithWindows && reason === orderlyEnd && !hasWindow && !isStopping) return retire()
      running = null
      spare = null
      for (const window of allWindows()) window.markClosed()
      // Whoever quits it in a Mac's Dock wants neither its windows back nor its icon.
      const wasQuit = process.platform === 'darwin' && reason === orderlyEnd
      if (isStopping || wasQuit) return
      logger.error('the browser ended', { reason })
      events.emit('crashed', reason)
    })
    /** Pages that led somewhere. Each may be reported again until it is closed. */
    const answered = new Set<string>()
    const browserWindows = watchBrowserWindows(browser, {
      onClosed(targetId, isLast) {
        findWindow(targetId)?.markClosed()
        if (spare?.targetId === targetId) spare = null
        if (isLast) retire()
      },
      onStray(url, openerId, targetId) {
        if (openerId !== undefined) {
          findWindow(openerId)?.page.reportOpened(url)
          return
        }
        if (answered.has(targetId)) return
        const isLink = /^(https?|file):/.test(url) && !url.startsWith(localOrigin)
        const isNewTab = /^\w+:\/\/new-?tab/.test(url)
        const hasWindow = allWindows().some((window) => window.targetId)
        if (process.platform === 'darwin' && (isLink || (isNewTab && hasWindow))) {
          // macOS takes our browser for the person's own, and hands it the links that any program opens. The Dock asks
          // it for new windows, too: whoever has one of ours already wants their browser.
          answered.add(targetId)
          void openInPersonsBrowser(browserPath, isLink ? url : undefined).then((isOpen) => {
            if (!isOpen) logger.warn("the person's own browser could not be opened", { isLink })
          })
        } else if (allWindows().length === 0 && !spare && !isStopping) {
          // The browser opens one of its own for a person who clicks on its icon.
          answered.add(targetId)
          events.emit('wanted')
        }
      },
      sendOn: server.sendOn,
      holdText: server.holdText,
    })
    let first = firstDoor ? browserWindows.open(firstDoor) : null
    const started: Running = {
      browser,
      notices,
      close,
      openWindow() {
        const opening = first ?? browserWindows.open()
        first = null
        return opening
      },
      isRetired: () => isRetired,
    }
    firstStart.resolve(started)
    if (badge) drawBadge(started)
    return started
  }

  const openWindow = async (): Promise<OpenedWindow> => {
    const started = await start()
    try {
      const opened = await started.openWindow()
      await screens.read(opened.session)
      return opened
    } catch (err) {
      if (started.isRetired()) return openWindow()
      throw err
    }
  }

  const takeWindow = (given: WindowOptions) => {
    const opening = spare?.opening ?? openWindow()
    spare = null
    return new ChromiumWindow({ ...given, id: ++lastId, ipc, logger, opening, siteZooms })
  }

  const createMessageWindow = (given: WindowOptions) => {
    const window = takeWindow(given)
    messageWindows.add(window)
    window.on('closed', () => messageWindows.delete(window))
    return window
  }
  const serve: Shell['session']['serve'] = (name, handler) => server.serve(name, handler)
  const messages = { createWindow: createMessageWindow, serve, workArea: () => screens.displays[0]!.workArea }
  const dialog: ShellDialogs = (process.platform === 'linux' ? createLinuxDialogs() : createScriptDialogs()) ?? {
    message: (parent, message) => showMessageWindow(messages, parent, message),
    open: null,
    save: null,
  }

  const findSpeaker = async () => {
    const page = pages().find((each) => each.url.startsWith(`${localOrigin}/`) && !each.crashed)
    return page?.devtools ?? (await start()).notices.connect()
  }

  const openFirstWindow = async () => {
    const opened = await (await start(nextDoor())).openWindow()
    if (spare) spare.targetId = opened.targetId
    const [{ result }] = await Promise.all([
      opened.session.send<{ result: { value: boolean } }>('Runtime.evaluate', {
        expression: `matchMedia('(prefers-color-scheme: dark)').matches`,
      }),
      screens.read(opened.session),
    ])
    screens.setDark(result.value)
    return opened
  }

  const createWindow = (given: WindowOptions = {}) => {
    const window = takeWindow(given)
    windows.set(window.id, window)
    const { reports } = window.page
    reports.on('began', ({ dark }) => screens.setDark(dark))
    reports.on('dark', (dark) => screens.setDark(dark))
    reports.on('heading', (origin, browser) => permissions.settle(browser, origin))
    reports.on('placed', (pixelRatio, point) => {
      const { url } = window.page
      // Pixels of another size are no zoom when the window has come to another display. Only its page knows which that
      // is: Wayland tells no program where its windows are.
      void window.withSession(async (session) => {
        await screens.read(session)
        const zoom = Math.round((pixelRatio / screens.scaleAt(point)) * 1000) / 1000
        siteZooms.note(url, zoom, pages())
      })
    })
    reports.on('screens', () => void window.withSession((session) => screens.read(session)))
    window.on('focus', () => void window.withSession((session) => screens.read(session)))
    window.on('closed', () => {
      windows.delete(window.id)
      // Whoever hears of this window's end, or of a crash, may open the next one first.
      queueMicrotask(() => {
        if (windows.size === 0 && !isStopping) events.emit('allClosed')
      })
    })
    events.emit('created', window)
    return window
  }

  return {
    app: {
      ...app,
      get runtimeVersion() {
        return browserPath ? readBrowserVersion(browserPath) : ''
      },
      appendSwitch: (name, value) => void switches.push(value === undefined ? `--${name}` : `--${name}=${value}`),
      setBadge(text) {
        if (process.platform !== 'darwin') return false
        badge = text
        void running?.then(drawBadge).catch(() => {})
        return true
      },
      setLauncherCount(count) {
        services?.setLauncherCount?.(count)
        return Boolean(services?.setLauncherCount)
      },
    },
    secrets: createSecrets({ folder: app.path('userData') }),
    open: createOpener(),
    async start({ background = false } = {}) {
      if (background) {
        await start()
        return
      }
      const opening = openFirstWindow()
      spare = { opening }
      await opening.catch((err: unknown) => {
        spare = null
        throw err
      })
    },
    stop,
    createWindow,
    windows: () => [...windows.values()],
    onWindowCreated: (listener) => events.on('created', listener),
    onAllWindowsClosed: (listener) => events.on('allClosed', listener),
    onWindowWanted: (listener) => events.on('wanted', listener),
    onCrashed: (listener) => events.on('crashed', listener),
    ipc,
    session: { onPermissionCheck: permissions.onCheck, serve },
    displays: () => screens.displays,
    primaryDisplay: () => screens.displays[0]!,
    onDisplaysChanged: (listener) => screens.events.on('displays', listener),
    theme: { dark: () => screens.isDark, onUpdated: (listener) => screens.events.on('theme', listener) },
    dialog,
    clipboard: createClipboard(),
    microphone: createMicrophone(),
    notify: async (notification) =>
      (await services?.notify?.(notification)) ??
      (isStopping ? null : showNotification(await findSpeaker(), notification)),
    gpu: createGpu(async () => (await (running ?? firstStart.promise)).browser.session),
    guests,
    joinDesktop() {
      joining ??= joinDesktopServices(logger).then(
        (joined) => void (services = joined),
        (err: unknown) => logger.error('the services of the desktop could not be reached', { err }),
      )
      return joining
    },
    get tray() {
      return services?.tray ?? null
    },
    get hotkeys() {
      return services?.hotkeys ?? null
    },
    claimScheme,
    updater: openUpdater(app),
  }
}

const resolverRules = (port: number) =>
  [new URL(localOrigin).hostname, '*-orvane.localhost'].map((host) => `MAP ${host}:80 127.0.0.1:${port}`).join()
