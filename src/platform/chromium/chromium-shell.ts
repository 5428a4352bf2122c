import { join } from 'node:path'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { createApp } from '../app.ts'
import { Events } from '../events.ts'
import { createClipboard } from '../desktop/clipboard.ts'
import { createLinuxDialogs } from '../desktop/linux-dialogs.ts'
import { createOpener } from '../desktop/opener.ts'
import { createScriptDialogs } from '../desktop/script-dialogs.ts'
import { createSecrets } from '../secrets.ts'
import { localOrigin, type Shell } from '../shell.ts'
import type { Display, Rectangle, ShellWindow, WindowOptions } from '../window.ts'
import { startBrowser, type Browser } from './browser.ts'
import { ChromiumWindow, type OpenedWindow } from './chromium-window.ts'
import type { DevtoolsSession } from './devtools.ts'
import { findBrowser, readBrowserVersion } from './find-browser.ts'
import { createGpu } from './gpu.ts'
import { createIpc } from './ipc.ts'
import { showNotification } from './notify.ts'
import { blankPagePath, createPageServer, type ServePage } from './page-server.ts'
import { createPermissions } from './permissions.ts'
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

interface TargetInfo {
  targetId: string
  type: string
  url: string
  openerId?: string
}

interface ScreenInfo {
  id: string
  left: number
  top: number
  width: number
  height: number
  availLeft: number
  availTop: number
  availWidth: number
  availHeight: number
  devicePixelRatio: number
  label: string
  isPrimary: boolean
}

const windowTimeoutMs = 30_000
/** Assumed as long as no window could ask the browser. */
const guessedDisplay: Display = {
  id: '',
  bounds: { x: 0, y: 0, width: 1280, height: 800 },
  workArea: { x: 0, y: 0, width: 1280, height: 800 },
  scaleFactor: 1,
}

/** A shell whose windows are application windows of the machine's browser. */
export function createChromiumShell(options: ChromiumShellOptions): Shell {
  const { logger, servePage, argv = process.argv } = options
  const events = new Events<{
    created: [window: ShellWindow]
    allClosed: []
    crashed: [reason: string]
    displays: []
    theme: []
  }>()
  const path = options.browserPath ?? findBrowser()
  const windows = new Map<number, ChromiumWindow>()
  const switches: string[] = []
  const ipc = createIpc(logger)
  /** Windows that were asked for, by the address with which they open. */
  const expected = new Map<string, (targetId: string) => void>()
  const server = createPageServer(servePage)
  const permissions = createPermissions()
  const siteZooms = new SiteZooms()
  const firstBrowser = Promise.withResolvers<Browser>()
  let running: Promise<Browser> | null = null
  let spare: Promise<OpenedWindow> | null = null
  let lastId = 0
  let isDark = false
  let displays: Display[] = [guessedDisplay]
  let isShuttingDown = false

  const common = createApp({
    version: options.version,
    argv,
    mayClose: () => [...windows.values()].every((window) => window.mayClose()),
    shutDown: () => stop(),
  })

  const stop = async () => {
    isShuttingDown = true
    const browser = await running?.catch(() => null)
    await browser?.close()
    server.close()
  }

  const start = () => {
    running ??= run().catch((err: unknown) => {
      running = null
      throw err
    })
    return running
  }

  const run = async () => {
    if (!path) {
      throw new Error(
        'Orvane shows its windows with a browser and found none. Install Chromium, Chrome, Edge or Brave.',
      )
    }
    const port = await server.listen()
    const browser = await startBrowser({
      path,
      profileFolder: join(common.path('userData'), 'browser'),
      switches: [...switches, `--host-resolver-rules=${resolverRules(port)}`],
    })
    watchTargets(browser)
    void browser.ended.then((reason) => {
      running = null
      spare = null
      const isCrash = !isShuttingDown
      for (const window of windows.values()) window.markClosed()
      if (!isCrash) return
      logger.error('the browser ended', { reason })
      events.emit('crashed', reason)
    })
    firstBrowser.resolve(browser)
    return browser
  }

  const watchTargets = (browser: Browser) => {
    const { session } = browser
    const meet = ({ targetId, type, url, openerId }: TargetInfo) => {
      if (type !== 'page' || url === '' || findWindow(targetId)) return
      const claim = expected.get(url)
      if (claim) {
        expected.delete(url)
        claim(targetId)
      } else if (!url.startsWith('devtools:') && !url.startsWith(localOrigin + blankPagePath)) {
        // Every road to another window ends in the main process; this page found one that the browser keeps open.
        session.send('Target.closeTarget', { targetId }).catch(() => {})
        if (openerId) findWindow(openerId)?.page.reportOpened(url)
      }
    }
    session.on<{ targetInfo: TargetInfo }>('Target.targetCreated', ({ targetInfo }) => meet(targetInfo))
    session.on<{ targetInfo: TargetInfo }>('Target.targetInfoChanged', ({ targetInfo }) => meet(targetInfo))
    session.on<{ targetId: string }>('Target.targetDestroyed', ({ targetId }) => findWindow(targetId)?.markClosed())
    session.send('Target.setDiscoverTargets', { discover: true }).catch(() => {})
  }

  const findWindow = (targetId: string) => [...windows.values()].find((window) => window.targetId === targetId)

  const openBlank = async (): Promise<OpenedWindow> => {
    const browser = await start()
    const url = `${localOrigin}${blankPagePath}?${++lastId}`
    const targetId = await new Promise<string>((resolve, reject) => {
      const late = setTimeout(() => {
        expected.delete(url)
        reject(new Error('The browser did not open a window.'))
      }, windowTimeoutMs)
      void browser.ended.then((reason) => reject(new Error(`The browser ended: ${reason}`)))
      expected.set(url, (id) => {
        clearTimeout(late)
        resolve(id)
      })
      browser.openWindow(url)
    })
    const session = await browser.attach(targetId)
    await readDisplays(session)
    return { browser: browser.session, session, targetId }
  }

  const readDisplays = async (session: DevtoolsSession) => {
    const { screenInfos } = await session.send<{ screenInfos: ScreenInfo[] }>('Emulation.getScreenInfos')
    const found = screenInfos.toSorted((one, other) => Number(other.isPrimary) - Number(one.isPrimary)).map(toDisplay)
    if (found.length === 0 || JSON.stringify(found) === JSON.stringify(displays)) return
    displays = found
    events.emit('displays')
  }

  const setDark = (dark: boolean) => {
    if (dark === isDark) return
    isDark = dark
    events.emit('theme')
  }

  const pages = () => windows.values().map(({ page }) => page)

  const displayOf = ({ x, y, width, height }: Rectangle) => {
    const [middle, centre] = [x + width / 2, y + height / 2]
    const holds = ({ bounds }: Display) =>
      middle >= bounds.x && middle < bounds.x + bounds.width && centre >= bounds.y && centre < bounds.y + bounds.height
    return displays.find(holds) ?? displays[0]!
  }

  const createWindow = (given: WindowOptions = {}) => {
    const opening = spare ?? openBlank()
    spare = null
    const window = new ChromiumWindow({ ...given, id: ++lastId, ipc, logger, opening, siteZooms })
    windows.set(window.id, window)
    window.page.reports.on('began', ({ dark }) => setDark(dark))
    window.page.reports.on('dark', setDark)
    window.page.reports.on('heading', (origin) => permissions.settle(window.browser, origin))
    window.page.reports.on('placed', (pixelRatio) => {
      const zoom = Math.round((pixelRatio / displayOf(window.normalBounds()).scaleFactor) * 1000) / 1000
      siteZooms.note(window.page.url, zoom, pages())
    })
    window.page.reports.on('screens', () => void window.withSession(readDisplays))
    window.on('focus', () => void window.withSession(readDisplays))
    window.on('closed', () => {
      windows.delete(window.id)
      // Whoever hears of this window's end, or of a crash, may open the next one first.
      queueMicrotask(() => {
        if (windows.size === 0 && !isShuttingDown) events.emit('allClosed')
      })
    })
    events.emit('created', window)
    return window
  }

  return {
    app: {
      ...common,
      get runtimeVersion() {
        return path ? readBrowserVersion(path) : ''
      },
      appendSwitch: (name, value) => void switches.push(value === undefined ? `--${name}` : `--${name}=${value}`),
      setBadge(text) {
        if (process.platform !== 'darwin') return false
        void running?.then(({ session }) => session.send('Browser.setDockTile', { label: text })).catch(() => {})
        return true
      },
      setLauncherCount: () => false,
    },
    secrets: createSecrets({ folder: common.path('userData') }),
    open: createOpener(),
    async start({ background = false } = {}) {
      await start()
      if (background) return
      spare = openBlank()
      const { session } = await spare
      const { result } = await session.send<{ result: { value: boolean } }>('Runtime.evaluate', {
        expression: `matchMedia('(prefers-color-scheme: dark)').matches`,
      })
      setDark(result.value)
    },
    stop,
    createWindow,
    windows: () => [...windows.values()],
    onWindowCreated: (listener) => events.on('created', listener),
    onAllWindowsClosed: (listener) => events.on('allClosed', listener),
    onCrashed: (listener) => events.on('crashed', listener),
    ipc,
    session: {
      onPermissionCheck: permissions.onCheck,
      serve: (name, handler) => server.serve(name, handler),
    },
    displays: () => [...displays],
    primaryDisplay: () => displays[0]!,
    onDisplaysChanged: (listener) => events.on('displays', listener),
    theme: { dark: () => isDark, onUpdated: (listener) => events.on('theme', listener) },
    dialog: process.platform === 'linux' ? createLinuxDialogs() : createScriptDialogs(),
    clipboard: createClipboard(),
    notify: (notification) => showNotification(pages(), notification),
    gpu: createGpu(async () => (await (running ?? firstBrowser.promise)).session),
    menu: null,
    tray: null,
    hotkeys: null,
    updater: null,
  }
}

const resolverRules = (port: number) =>
  [new URL(localOrigin).hostname, '*-orvane.localhost'].map((host) => `MAP ${host}:80 127.0.0.1:${port}`).join()

function toDisplay(screen: ScreenInfo): Display {
  const area = (x: number, y: number, width: number, height: number): Rectangle => ({ x, y, width, height })
  return {
    id: screen.id,
    bounds: area(screen.left, screen.top, screen.width, screen.height),
    workArea: area(screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight),
    ...(screen.label && { label: screen.label }),
    scaleFactor: screen.devicePixelRatio,
  }
}
