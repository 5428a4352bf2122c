import { join } from 'node:path'
import { createServer } from 'vite'
import { probeLogFile } from '#backend/foundation/logging/log-file.ts'
import { configureLogFile } from '#backend/foundation/logging/log.ts'
import { openBackendRoot } from '#backend/server/backend-root.ts'
import { startBackendServer, type BackendServer } from '#backend/server/http/http-server.ts'
import { buildServerRuntimeOptions, sourceChannel } from '#backend/server/lifecycle/runtime-options.ts'
import { installUncaughtErrorFilter } from '#backend/server/lifecycle/uncaught-errors.ts'
import { createSecrets } from '#platform/secrets.ts'
import { pagesFolder, runtimeFolder } from '#server/built-files.ts'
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
  await using running = new AsyncDisposableStack()
  const scratch = running.use(temporaryFolder()).path
  const furniture = running.use(new DisposableStack())
  process.env.ORVANE_ORBITER_RUNTIME_ROOT = join(scratch, 'runtimes')

  const dataDir = join(scratch, 'data')
  const filePath = join(dataDir, 'logs', 'server.log')
  const { logger } = configureLogFile(
    { filePath, level: 'debug', mirrorConsoleLevel: 'warn', channel: sourceChannel, version },
    probeLogFile(filePath),
  )
  installUncaughtErrorFilter(logger)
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
      // The key lies in the scratch folder, and the person's keyring stays as it is.
      secrets: createSecrets({ folder: dataDir, openKeyring: () => ({ getPassword: () => null, setPassword() {} }) }),
    }),
  )
  running.defer(() => root.shutdown({ endSessions: true }))
  if (size !== 'empty') furniture.use(await furnishProfile(root, size))

  const pages = await createServer({ configFile: 'vite.config.ts', server: { host: '127.0.0.1' }, logLevel: 'warn' })
  running.defer(() => pages.close())
  await pages.listen()
  const devServer = new URL(pages.resolvedUrls!.local[0]!)
  server = await startBackendServer({ root, pagesFolder, port: 0, version: { version, buildId: null }, devServer })
  running.defer(() => server.close())

  console.log(`The log is ${filePath}\nOpen this address in a browser; it works once:\n${server.createSignInAddress()}`)
  await new Promise((resolve) => ['SIGINT', 'SIGTERM', 'SIGHUP'].forEach((signal) => process.once(signal, resolve)))
  return 0
}
