/*
 * Runs the back end from its sources on a temporary profile, with a Vite server for the pages,
 * until a signal ends it. The scratch folder comes first, then the log, the back end, its settings
 * and furniture, the pages, and last the HTTP server, which needs the address of the pages. Each
 * step registers its own cleanup on one stack, so a failure halfway also undoes what was started
 * before it.
 */
import { join } from 'node:path'
import { createServer } from 'vite'
import { settings } from '#contract/settings/values.ts'
import { probeLogFile } from '#backend/foundation/logging/log-file.ts'
import { configureLogFile } from '#backend/foundation/logging/log.ts'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { sourceChannel } from '#backend/server/lifecycle/runtime-options.ts'
import { installUncaughtErrorFilter } from '#backend/server/lifecycle/uncaught-errors.ts'
import { pagesFolder, runtimeFolder } from '#server/built-files.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { furnishProfile } from '#test/kit/lived-in/profile.ts'
import packageJson from '../../package.json' with { type: 'json' }
import { prepareDist } from '../build/prepare.ts'

const { version } = packageJson

/** The back end on a scratch profile, which is gone afterwards, and the pages with hot reload. */
export default async function dev([size = 'small']: string[]): Promise<number> {
  if (size !== 'empty' && size !== 'small' && size !== 'large') {
    console.error('Usage: npm run dev -- [empty | small | large]')
    return 1
  }
  // Windows starts Orbiters from the built runtime alone.
  if (process.platform === 'win32') await prepareDist()
  // Cleans up in reverse order: HTTP server, pages, back end, furniture, and the folder last, when
  // nothing above it runs any more.
  await using running = new AsyncDisposableStack()
  const scratch = running.use(temporaryFolder()).path
  // Registered before the back end although it is filled later, so the furniture is released only
  // after the shutdown.
  const furniture = running.use(new DisposableStack())

  const filePath = join(scratch, 'data', 'logs', 'server.log')
  const { logger } = configureLogFile(
    { filePath, level: 'debug', mirrorConsoleLevel: 'warn', channel: sourceChannel, version },
    probeLogFile(filePath),
  )
  installUncaughtErrorFilter(logger)
  const root = openScratchBackend(scratch, logger, { runtimeRoot: runtimeFolder })
  running.defer(() => root.shutdown({ endSessions: true }))
  // What is started in it leaves nothing in the person's own folders.
  for (const places of ['tasks', 'worktrees'] as const) {
    root.settingsWriter.set(settings[`defaults.${places}-root`].key, JSON.stringify(join(scratch, places)))
  }
  if (size !== 'empty') furniture.use(await furnishProfile(root, size))

  const pages = await createServer({ configFile: 'vite.config.ts', server: { host: '127.0.0.1' }, logLevel: 'warn' })
  running.defer(() => pages.close())
  await pages.listen()
  // The addresses are known only once the server listens; before that `resolvedUrls` is null.
  const devServer = new URL(pages.resolvedUrls!.local[0]!)
  // With port 0 the system picks a free port, so several of these can run side by side.
  const server = await startBackendServer({
    root,
    pagesFolder,
    port: 0,
    version: { version, buildId: null },
    devServer,
  })
  running.defer(() => server.close())

  console.log(`The log is ${filePath}\nOpen this address in a browser; it works once:\n${server.createSignInAddress()}`)
  // Whichever signal comes first resolves the promise; the return then waits for the whole cleanup
  // before the caller gets its 0.
  await new Promise((resolve) => ['SIGINT', 'SIGTERM', 'SIGHUP'].forEach((signal) => process.once(signal, resolve)))
  return 0
}
