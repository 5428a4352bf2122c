import { join } from 'node:path'
import { probeLogFile } from '#backend/foundation/logging/log-file.ts'
import { configureLogFile } from '#backend/foundation/logging/log.ts'
import { releaseChannel, sourceChannel } from '#backend/server/lifecycle/runtime-options.ts'
import { installUncaughtErrorFilter } from '#backend/server/lifecycle/uncaught-errors.ts'
import { serveStaticUi } from '#backend/server/http/static-ui.ts'
import { installLoggerErrorHook } from '#backend/server/reports/error-log-hook.ts'
import { createChromiumShell } from '#platform/chromium/chromium-shell.ts'
import { userDataFolder } from '#platform/folders.ts'
import { readRelease } from '#platform/updater/release.ts'
import { pagesFolder } from '#server/built-files.ts'
import packageJson from '../../package.json' with { type: 'json' }
import { runGpuLaunchGuard } from './gpu-guard/gpu-launch-guard.ts'
import { receiveCommands } from './start/receive-commands.ts'
import { isPerfCategoryOn, startupMarks } from './start/start-marks.ts'

/**
 * Orvane on the desktop: one instance for each user-data folder, in windows of the machine's browser. Here stands what the
 * browser needs to start, and no more: the rest is loaded while it does.
 */
const { version } = packageJson
const release = readRelease()
const channel = release ? releaseChannel : sourceChannel
const dataDir = userDataFolder()
const logPath = join(dataDir, 'logs', 'orvane.log')
const log = configureLogFile(
  { filePath: logPath, level: 'info', mirrorConsoleLevel: false, channel, version },
  probeLogFile(logPath),
)
installLoggerErrorHook(log)
const { logger } = log
installUncaughtErrorFilter(logger)
const marks = startupMarks(() => isPerfCategoryOn('startup'))
marks.bindLogger(logger)
const shell = createChromiumShell({
  version,
  logger: logger.child('shell'),
  servePage: (pathname, response) =>
    serveStaticUi(pagesFolder, pathname, { headers: {} }, response, { compress: false }),
})

/** Other starts hand over what they are asked for. Those that come early wait until this one can do it. */
const commands = receiveCommands({ logger, dataDir })
const first = commands.read(process.argv)
const { background, resume } = first
const claim = await shell.app
  .claimInstance((argv) => commands.take(argv))
  .catch(async (err: unknown) => (await import('./start/refuse-start.ts')).refuseStart(err, { shell, background }))
if (claim.is !== 'ours') {
  if (claim.said) console.log(claim.said)
  else if (!first.command)
    console.log('Orvane is already running; its window comes to the front. Quit it first to start a newer version.')
  process.exit()
}
// What was to end runs no longer.
if (first.command?.kind === 'quit' || first.command?.kind === 'end') process.exit()
const { app, gpu, onWindowCreated } = shell
const gpuGuard = runGpuLaunchGuard({ app, gpu, onWindowCreated, userDataDir: dataDir, hiddenDriver: false })
const shellStart = shell.start({ background })
// Whoever opens the first window hears of a failure.
shellStart.catch(() => {})
// Its process begins in a later turn, which the import would hold up.
await new Promise((resolve) => setImmediate(resolve))
marks.mark('browser starting')

const { runDesktop } = await import('./run-desktop.ts')
const running = await runDesktop({
  version,
  release,
  channel,
  dataDir,
  logger,
  marks,
  shell,
  shellStart,
  background,
  resume,
  gpuGuard,
})
commands.start(running, first)
