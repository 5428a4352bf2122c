/*
 * Opens the back end, builds the desktop on it, then waits for the browser and opens the windows
 * of the launch plan. The exit steps are registered as soon as the back end is open, so an early
 * end still closes it. The shared `state` carries the window state and the HTTP server to those
 * steps. That server starts only when a port is asked for or when no window can open, in which
 * case an address for any browser is printed instead.
 */
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { settings } from '#contract/settings/values.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { openBackendRoot } from '#backend/server/backend-root.ts'
import { startBackendServer, type BackendServer } from '#backend/server/http/http-server.ts'
import { buildServerRuntimeOptions, type ServerRuntimeOptions } from '#backend/server/lifecycle/runtime-options.ts'
import { createOutsideApps } from '#platform/outside-apps/outside-apps.ts'
import { NewerDataError } from '#backend/storage/data-stamp.ts'
import type { Shell } from '#platform/shell.ts'
import { versionsFolderName, type Release } from '#platform/updater/release.ts'
import { hostScriptFile, pagesFolder, readBuildId, runtimeFolder } from '#server/built-files.ts'
import { createDesktop, type Desktop } from './desktop.ts'
import type { GpuLaunchGuard } from './gpu-guard/gpu-launch-guard.ts'
import { createSystemNotifier } from './notifications/install-notifications.ts'
import { endAtOnce } from './profiles/coordinator.ts'
import { openDesktopQm } from './qm/desktop-qm.ts'
import { watchEventLoopDelay, watchStartupEventLoop } from './start/event-loop-watch.ts'
import { watchFirstPage } from './start/first-page.ts'
import { killOrphanAgentProcesses } from './start/orphan-agents.ts'
import { refuseStart, showStartError } from './start/refuse-start.ts'
import { isPerfCategoryOn, logStartupNavigation, type StartMarks } from './start/start-marks.ts'
import { createTokenEncryptor } from './start/token-encryptor.ts'
import { refuseNewerData } from './updates/downgrade-recovery.ts'
import { planLaunchWindows } from './windows/launch-plan.ts'
import { createShellState } from './windows/shell-state.ts'

export interface RunDesktopOptions {
  version: string
  /** Null in a checkout. */
  release: Release | null
  channel: string
  dataDir: string
  logger: ScopedLogger
  marks: StartMarks
  shell: Shell
  /** Rejects where no window can open. */
  shellStart: Promise<void>
  /** No window opens until somebody asks for one. */
  background: boolean
  /** The windows of the last run come back, whatever the settings say. */
  resume: boolean
  gpuGuard: GpuLaunchGuard
}

export interface RunningDesktop {
  desktop: Desktop
  /** Where no window can open: what leads a browser here, once. */
  findAddress: () => string | null
}

/** How often the browser is started anew: one that keeps dying helps nobody. */
const maxCrashes = 3
const crashPeriodMs = 60_000

/** Opens the back end and its windows, and sees to it that they end together. */
export async function runDesktop(options: RunDesktopOptions): Promise<RunningDesktop> {
  const { version, release, channel, dataDir, logger, marks, shell, shellStart, background, resume, gpuGuard } = options
  const { mark } = marks
  // The marks go to the log either way, but only a start that is being measured waits until the
  // log is written.
  const flushMarks = async () => {
    marks.flush(logger)
    if (isPerfCategoryOn('startup')) await logger.flush()
  }
  if (isPerfCategoryOn('startup')) shell.onWindowCreated((window) => logStartupNavigation(window, marks))
  watchStartupEventLoop(logger)
  // Watched from before the first window can open, because several later steps wait for `shown`:
  // preparing qm, the back end's own work after the start, and the steady watch of the event loop.
  const firstPage = watchFirstPage(shell)
  const state = createShellState()

  const qm = openDesktopQm(logger)
  void firstPage.shown.then(() => qm.prepare())
  const { tokenEncryptor } = await createTokenEncryptor({ safeStorage: shell.secrets, mark, flushMarks })
  const root = await openOrExit(
    options,
    buildServerRuntimeOptions({
      systemNotifier: createSystemNotifier(shell, state),
      hostOperations: createOutsideApps(shell.open),
      afterStart: () => firstPage.shown,
      logPackageHost: { role: 'desktop app', getShellVersion: () => shell.app.runtimeVersion },
      trash: (...things) => shell.open.trash(...things),
      runtimeRoot: runtimeFolder,
      dataDir,
      channel,
      packaged: release !== null,
      ...(qm.path && { qmBinaryPath: qm.path }),
      ...(release && { installRoot: join(release.root, versionsFolderName) }),
      // `startServer` reads `root` and `serverStart`, which are set only after this call, so the
      // port can't be had while the back end is still opening.
      getLocalServerPort: async () => (await startServer()).port,
      logger,
      appInfo: { version },
      secrets: tokenEncryptor,
    }),
  )
  let serverStart: Promise<BackendServer> | undefined
  /** Windows need no HTTP server; paired devices do, and so does a browser where no window can open. */
  function startServer(): Promise<BackendServer> {
    // The promise is kept rather than the server, so callers that come while it starts share one
    // start instead of opening a second server.
    serverStart ??= startBackendServer({
      root,
      pagesFolder,
      port: null,
      version: { version, buildId: readBuildId() },
    }).then(
      (server) => (state.internalServer = server),
      (err: unknown) => {
        // Forgets the failed start, so that the next caller tries again. Those who shared this one
        // get its error.
        serverStart = undefined
        throw err
      },
    )
    return serverStart
  }

  const orphans = killOrphanAgentProcesses(root.db, {}, logger)
  if (orphans.killed > 0) logger.info('ended agents that an earlier run left behind', { ...orphans })
  mark('back end open')

  // Holds until the desktop exists: an exit before that asks to end no sessions.
  let endsSessions = () => false
  // The order matters: the window state and the server close before the back end under them shuts
  // down, and the log is flushed last to take in what the steps before it wrote. An exit may come
  // before there is a server or window state, hence the optional calls.
  shell.app.onExit(async () => {
    gpuGuard.endJudging()
    state.windowState?.close()
    await state.internalServer?.close()
    await root.shutdown({ endSessions: endsSessions() })
    await logger.flush()
  })
  let end = () => shell.app.exit()
  // The handler looks up `end` when the signal comes, so it gets the plain exit early on and
  // `endAtOnce` once the desktop is there. With `once`, a second signal of the same kind falls
  // back to what the system does by default, unless something else listens.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => void end())

  const desktop = await createDesktop({
    shell,
    root,
    state,
    logger,
    mark,
    afterStart: firstPage.shown,
    bridgeScript: readFileSync(hostScriptFile, 'utf8'),
    program: { version, channel, release },
  })

  const { windows, quitting, profiles } = desktop
  // Counts on the window state being set in the shared `state` by the time `createDesktop` has
  // resolved.
  const registry = state.windowState!
  endsSessions = () => quitting.endsSessions()
  end = () => endAtOnce({ shell, profiles })
  void firstPage.shown.then(() => watchEventLoopDelay({ logger, role: 'main' }))

  let isServing = false
  let createAddress: (() => string) | undefined
  /** Where no window can open, any browser will do. */
  const serveBrowsers = async (reason: string) => {
    // Set before the first await, so a second call while the server starts returns here and prints
    // nothing twice.
    if (isServing) return
    isServing = true
    logger.warn('no window can open', { reason })
    const server = await startServer()
    // Kept as a function because an address works once: the printed one may be used up when
    // `findAddress` is called.
    createAddress = () => server.createSignInAddress()
    console.log(`${reason}\nOpen this address in a browser instead; it works once:\n${createAddress()}`)
    server.onSignedIn(() => console.log(`For another browser:\n${server.createSignInAddress()}`))
  }
  // While browsers are served there may be no window at all, and the program must not end for
  // that.
  quitting.keepAlive(() => isServing)
  shell.onAllWindowsClosed(quitting.keepAliveChanged)
  shell.onWindowWanted(() => {
    if (!quitting.isTearingDown()) windows.showMain()
  })
  let crashes: number[] = []
  shell.onCrashed((reason) => {
    const now = performance.now()
    // Only crashes of the last minute count. After crashes at 0, 20 and 40 seconds the windows
    // reopen each time; a fourth at 50 makes four and leads to browsers. A fourth at 61 would find
    // the first one dropped, so three remain and the windows reopen.
    crashes = [...crashes.filter((at) => now - at < crashPeriodMs), now]
    if (crashes.length <= maxCrashes) desktop.remote.reopen(registry.lostJustNow())
    else void serveBrowsers(`The browser that shows Orvane keeps ending (${reason}).`)
  })

  // The first entry of `argv` is the program itself, which `path` already names. Node's own
  // options have to stand before the script.
  const relaunch = { path: process.execPath, args: [...process.execArgv, ...process.argv.slice(1)] }
  gpuGuard.reportAndJudge({ log: logger.child('gpu'), outcome: gpuGuard.settled, relaunch })
  const stored = registry.restoreWindows(randomUUID)?.set.windows ?? []
  try {
    // Awaited only here, so the back end opens while the browser is still starting, and a browser
    // that can't start ends in the catch below.
    await shellStart
    mark('browser open')
    // Windows are restored unless the setting is exactly false, so one that was never set counts
    // as yes. `resume` overrides even a false.
    const plan = planLaunchWindows({
      background,
      restoreWindowsOnLaunch: resume || root.db.getSettingParsed(settings['general.restore-windows'].key) !== false,
      stored,
      registry,
      connections: desktop.remote.launch,
      primaryDisplay: shell.primaryDisplay(),
      newKey: randomUUID,
      createWindows: windows.openAll,
      reopenLastWindow: windows.reopenLastWindow,
      openRestoreSplash: windows.openRestoreSplash,
    })
    desktop.remote.restore(plan)
    mark('windows open')
  } catch (err) {
    const { message } = err as Error
    const hasScreen = process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
    // Whoever clicked an icon has no terminal in which to read an address, so the error is shown
    // on the screen first. A start from a terminal, in the background or without a screen goes
    // straight to serving browsers.
    const isStartedByIcon = hasScreen && !background && !process.stdout.isTTY
    // The next click on the icon, as after a browser was installed, must not lead to this start without windows.
    if (isStartedByIcon && (await showStartError(shell, message))) await shell.app.exit(1)
    else await serveBrowsers(message)
  }
  // A background start or one without a screen has no window by now, so no first page is coming.
  if (shell.windows().length === 0) firstPage.giveUp()
  return { desktop, findAddress: () => createAddress?.() ?? null }
}

/**
 * Gives back the open back end, or refuses the start. Data from a newer version first goes through
 * `refuseNewerData`; if that returns, the start is refused like after any other error.
 */
async function openOrExit({ shell, version, logger, background }: RunDesktopOptions, runtime: ServerRuntimeOptions) {
  try {
    return openBackendRoot(runtime)
  } catch (err) {
    if (err instanceof NewerDataError) await refuseNewerData(err.stamp, { shell, version, logger })
    return refuseStart(err, { shell, background })
  }
}
