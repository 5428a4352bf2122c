import { join } from 'node:path'
import { probeLogFile } from '#backend/foundation/logging/log-file.ts'
import { configureLogFile } from '#backend/foundation/logging/log.ts'
import { openBackendRoot } from '#backend/server/backend-root.ts'
import { connectDesktopPages } from '#backend/server/desktop-pages.ts'
import { startBackendServer, type BackendServer } from '#backend/server/http/http-server.ts'
import { serveStaticUi } from '#backend/server/http/static-ui.ts'
import { buildServerRuntimeOptions, sourceChannel } from '#backend/server/lifecycle/runtime-options.ts'
import { installLoggerErrorHook } from '#backend/server/reports/error-log-hook.ts'
import { createChromiumShell } from '#platform/chromium/chromium-shell.ts'
import { userDataFolder } from '#platform/app.ts'
import { localOrigin } from '#platform/shell.ts'
import { pagesFolder, readBuildId, runtimeFolder } from '#server/built-files.ts'
import packageJson from '../../package.json' with { type: 'json' }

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
const shell = createChromiumShell({
  version,
  logger: logger.child('shell'),
  servePage: (pathname, response) =>
    serveStaticUi(pagesFolder, pathname, { headers: {} }, response, { compress: false }),
})

const isFirst = await shell.app.claimInstance(() => (shell.windows()[0] ?? openWindow()).focus())
if (!isFirst) {
  console.log('Orvane is already running; its window comes to the front.')
  process.exit()
}

// The browser starts while the back end does.
const shellStart = shell.start()
shellStart.catch(() => {})
let server: BackendServer | undefined
const root = openBackendRoot(
  buildServerRuntimeOptions({
    runtimeRoot: runtimeFolder,
    dataDir,
    channel: sourceChannel,
    packaged: false,
    getLocalServerPort: () => server?.port ?? null,
    logger,
    appInfo: { version },
    secrets: shell.secrets,
  }),
)
connectDesktopPages({
  root,
  channels: shell.ipc,
  pages: () => shell.windows().map(({ page }) => page),
  isRemote: (window) => URL.parse(window.page.url)?.origin !== localOrigin,
})

const end = async () => {
  await server?.close()
  await root.shutdown()
  await shell.app.exit()
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => void end())
shell.onAllWindowsClosed(() => void end())

try {
  await shellStart
  openWindow()
} catch (err) {
  logger.warn('no window can open', { err })
  server = await startBackendServer({ root, pagesFolder, port: 0, version: { version, buildId: readBuildId() } })
  const address = server.createSignInAddress()
  console.log(`${(err as Error).message}\nOpen this address in a browser instead; it works once:\n${address}`)
}

function openWindow() {
  const window = shell.createWindow({
    title: 'Orvane',
    // The page's road to the back end.
    bridgeScript: `bridge.expose('__ipc', { invoke: bridge.invoke, send: bridge.send, on: bridge.on })`,
  })
  window.page.loadFile('index.html').catch((err: unknown) => logger.error('the page did not load', { err }))
  return window
}
