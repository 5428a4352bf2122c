import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { settings } from '#contract/settings/values.ts'
import { probeLogFile } from '#backend/foundation/logging/log-file.ts'
import { configureLogFile } from '#backend/foundation/logging/log.ts'
import { openBackendRoot } from '#backend/server/backend-root.ts'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { serveStaticUi } from '#backend/server/http/static-ui.ts'
import { buildServerRuntimeOptions, sourceChannel } from '#backend/server/lifecycle/runtime-options.ts'
import { installLoggerErrorHook } from '#backend/server/reports/error-log-hook.ts'
import { createChromiumShell } from '#platform/chromium/chromium-shell.ts'
import { userDataFolder } from '#platform/folders.ts'
import { hostScriptFile, pagesFolder, readBuildId, runtimeFolder } from '#server/built-files.ts'
import packageJson from '../../package.json' with { type: 'json' }
import { createDesktop } from './desktop.ts'
import { runGpuLaunchGuard } from './gpu-guard/gpu-launch-guard.ts'
import { killOrphanAgentProcesses } from './start/orphan-agents.ts'
import { createStartMarks } from './start/start-marks.ts'
import { createTokenEncryptor } from './start/token-encryptor.ts'
import type { AppWindows } from './windows/app-windows.ts'
import { createShellState } from './windows/shell-state.ts'

/** Orvane on the desktop: one instance for each user-data folder, in windows of the machine's browser. */
const { version } = packageJson
const dataDir = userDataFolder()
const logPath = join(dataDir, 'logs', 'orvane.log')
const log = configureLogFile(
  { filePath: logPath, level: 'info', mirrorConsoleLevel: false, channel: sourceChannel, version },
  probeLogFile(logPath),
)
installLoggerErrorHook(log)
const { logger } = log
const { mark, flushMarks } = createStartMarks(logger.child('start'))
const state = createShellState()
const shell = createChromiumShell({
  version,
  logger: logger.child('shell'),
  servePage: (pathname, response) =>
    serveStaticUi(pagesFolder, pathname, { headers: {} }, response, { compress: false }),
})

let windows: AppWindows | undefined
const isFirst = await shell.app.claimInstance(() => {
  const window = windows?.picker.mostRecentWhere(() => true)
  if (window) windows?.bringToFront(window)
  else windows?.open()
})
if (!isFirst) {
  console.log('Orvane is already running; its window comes to the front.')
  process.exit()
}

const { app, gpu, onWindowCreated } = shell
const gpuGuard = runGpuLaunchGuard({ app, gpu, onWindowCreated, userDataDir: dataDir, hiddenDriver: false })
// The browser starts while the back end does.
const shellStart = shell.start()
shellStart.catch(() => {})

const { tokenEncryptor } = await createTokenEncryptor({ safeStorage: shell.secrets, mark, flushMarks })
const root = openBackendRoot(
  buildServerRuntimeOptions({
    runtimeRoot: runtimeFolder,
    dataDir,
    channel: sourceChannel,
    packaged: false,
    getLocalServerPort: () => state.internalServer?.port ?? null,
    logger,
    appInfo: { version },
    secrets: tokenEncryptor,
  }),
)
const orphans = killOrphanAgentProcesses(root.db, {}, logger)
if (orphans.killed > 0) logger.info('ended agents that an earlier run left behind', { ...orphans })
mark('back end open')

app.onExit(async () => {
  gpuGuard.endJudging()
  state.windowState?.close()
  await state.internalServer?.close()
  await root.shutdown()
  await logger.flush()
})
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => void app.exit())

/** What the back end is used with where no window can open. */
let browserAddress: Promise<void> | undefined
const printBrowserAddress = async (reason: string) => {
  logger.warn('no window can open', { reason })
  const page = { version, buildId: readBuildId() }
  const server = (state.internalServer = await startBackendServer({ root, pagesFolder, port: 0, version: page }))
  console.log(`${reason}\nOpen this address in a browser instead; it works once:\n${server.createSignInAddress()}`)
}
shell.onAllWindowsClosed(() => {
  if (!browserAddress) void app.exit()
})

/** A browser that keeps dying helps nobody. */
const maxCrashes = 3
const crashPeriodMs = 60_000
let crashes: number[] = []
shell.onCrashed((reason) => {
  const now = performance.now()
  crashes = [...crashes.filter((at) => now - at < crashPeriodMs), now]
  const lost = state.windowState?.lostJustNow() ?? []
  if (crashes.length <= maxCrashes) windows?.restore(lost)
  else browserAddress ??= printBrowserAddress(`The browser that shows Orvane keeps ending (${reason}).`)
})

windows = await createDesktop({
  shell,
  root,
  state,
  logger,
  mark,
  bridgeScript: readFileSync(hostScriptFile, 'utf8'),
})
gpuGuard.reportAndJudge({
  log: logger.child('gpu'),
  outcome: gpuGuard.settled,
  relaunch: { path: process.execPath, args: [...process.execArgv, ...process.argv.slice(1)] },
})
try {
  await shellStart
  mark('browser open')
  const mayRestore = root.db.getSettingParsed(settings['general.restore-windows'].key) !== false
  windows.restore(state.windowState!.recall().slice(mayRestore ? 0 : -1))
  mark('windows open')
  await flushMarks()
} catch (err) {
  browserAddress ??= printBrowserAddress((err as Error).message)
}
