import { join } from 'node:path'
import { probeLogFile } from '#backend/foundation/logging/log-file.ts'
import { configureLogFile } from '#backend/foundation/logging/log.ts'
import { createChromiumShell } from '#platform/chromium/chromium-shell.ts'
import { userDataFolder } from '#platform/app.ts'
import { pagesFolder, servePageFile } from '#server/page-files.ts'
import { startPagesServer } from '#server/pages-server.ts'
import packageJson from '../../package.json' with { type: 'json' }

/** Orvane on the desktop: one instance for each user-data folder, in windows of the machine's browser. */
const { version } = packageJson
const logPath = join(userDataFolder(), 'logs', 'orvane.log')
const { logger } = configureLogFile(
  { filePath: logPath, level: 'info', mirrorConsoleLevel: false, channel: 'source', version },
  probeLogFile(logPath),
)
const shell = createChromiumShell({
  version,
  logger: logger.child('shell'),
  servePage: (pathname, response) => servePageFile(pagesFolder, pathname, response),
})

const isFirst = await shell.app.claimInstance(() => (shell.windows()[0] ?? openWindow()).focus())
if (!isFirst) {
  console.log('Orvane is already running; its window comes to the front.')
  process.exit()
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => void shell.app.exit())
shell.onAllWindowsClosed(() => shell.app.quit())

try {
  await shell.start()
  openWindow()
} catch (err) {
  logger.warn('no window can open', { err })
  const { signInAddress } = await startPagesServer({ folder: pagesFolder, port: 0 })
  console.log(`${(err as Error).message}\nOpen this address in a browser instead; it works once:\n${signInAddress}`)
}

function openWindow() {
  const window = shell.createWindow({ title: 'Orvane' })
  window.page.loadFile('index.html').catch((err: unknown) => logger.error('the page did not load', { err }))
  return window
}
