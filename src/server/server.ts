import { join } from 'node:path'
import { probeLogFile } from '#backend/foundation/logging/log-file.ts'
import { configureLogFile } from '#backend/foundation/logging/log.ts'
import { isStartRefusal, openBackendRoot } from '#backend/server/backend-root.ts'
import { withoutDesktop } from '#backend/server/host/host-ports.ts'
import { startBackendServer, type BackendServer } from '#backend/server/http/http-server.ts'
import { createIdleWatchdog } from '#backend/server/http/idle-watchdog.ts'
import { buildServerRuntimeOptions, sourceChannel } from '#backend/server/lifecycle/runtime-options.ts'
import { installUncaughtErrorFilter } from '#backend/server/lifecycle/uncaught-errors.ts'
import { installLoggerErrorHook } from '#backend/server/reports/error-log-hook.ts'
import { createSecrets } from '#platform/secrets.ts'
import packageJson from '../../package.json' with { type: 'json' }
import { pagesFolder, readBuildId, runtimeFolder } from './built-files.ts'
import { ServerOptionsError, readServerOptions } from './options.ts'

/** A server whose agents keep working without anybody looking stops after so long. */
const maxActiveHours = 24
const { version } = packageJson
/** Where the pages are built while somebody works on them. */
const devServer = process.env.ORVANE_PAGES_SERVER

/** The back end without a window: serves it until it is told to stop or nobody has used it for long enough. */
async function serve(): Promise<void> {
  const { port, dataDir, idleShutdownMinutes } = readServerOptions(process.argv.slice(2))
  const logPath = join(dataDir, 'logs', 'server.log')
  const log = configureLogFile(
    { filePath: logPath, level: 'info', mirrorConsoleLevel: false, channel: sourceChannel, version },
    probeLogFile(logPath),
  )
  installLoggerErrorHook(log)
  const { logger } = log
  installUncaughtErrorFilter(logger)

  let server: BackendServer | undefined
  const root = openBackendRoot(
    buildServerRuntimeOptions({
      ...withoutDesktop,
      logPackageHost: { role: 'server' },
      runtimeRoot: runtimeFolder,
      dataDir,
      channel: sourceChannel,
      packaged: false,
      getLocalServerPort: () => server?.port ?? null,
      logger,
      appInfo: { version },
      secrets: createSecrets({ folder: dataDir }),
    }),
  )
  const stop = async () => {
    await server?.close()
    await root.shutdown()
    await logger.flush()
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.once(signal, () => void stop().finally(() => process.exit()))
  }
  try {
    server = await startBackendServer({
      root,
      pagesFolder,
      port,
      version: { version, buildId: readBuildId() },
      ...(devServer && { devServer: new URL(devServer) }),
    })
  } catch (err) {
    await stop()
    throw err
  }
  console.log(`Orvane is running. Open this address in a browser; it works once:\n${server.createSignInAddress()}`)

  createIdleWatchdog({
    getClientCount: server.clientCount,
    hasActiveAgents: () => root.agent.hasBusySessions(),
    hasBusyTerminals: () => root.terminal.hasBusyTerminals(),
    hasRemoteAccess: () => root.tunnel.getState().status !== 'off',
    getSettings: () => ({
      enabled: idleShutdownMinutes !== null,
      timeoutMinutes: idleShutdownMinutes ?? Infinity,
      maxActiveHours,
    }),
    async shutdown() {
      console.log('Nobody has used Orvane for a while, so it stops.')
      await stop()
      process.exit()
    },
    logger,
  })
}

await serve().catch((err: unknown) => {
  if (isPortInUse(err)) console.error('That port is in use. Name another one with --port.')
  else console.error(err instanceof ServerOptionsError || isStartRefusal(err) ? err.message : err)
  process.exit(1)
})

function isPortInUse(err: unknown): boolean {
  return (err as NodeJS.ErrnoException).code === 'EADDRINUSE'
}
