/*
 * Runs the back end as a program of its own: it reads the options, opens the log, then the data
 * folder, and only then listens. The folder has to come before the host files and the port, since
 * opening it is what refuses a second server. Signals, a stop request and the idle watchdog all
 * end in the same stop routine. Errors of the start reach the handler at the bottom, which turns
 * the expected ones into a plain sentence and exits with 1.
 */
import { join } from 'node:path'
import { probeLogFile } from '#backend/foundation/logging/log-file.ts'
import { configureLogFile } from '#backend/foundation/logging/log.ts'
import { keepsAgents } from '#backend/server/lifecycle/keeps-agents.ts'
import { isStartRefusal, openBackendRoot } from '#backend/server/backend-root.ts'
import { withoutDesktop } from '#backend/server/host/host-ports.ts'
import { startBackendServer, type BackendServer } from '#backend/server/http/http-server.ts'
import { createIdleWatchdog } from '#backend/server/http/idle-watchdog.ts'
import { issueDesktopToken } from '#backend/server/http/desktop-routes.ts'
import { buildServerRuntimeOptions, releaseChannel, sourceChannel } from '#backend/server/lifecycle/runtime-options.ts'
import { installUncaughtErrorFilter } from '#backend/server/lifecycle/uncaught-errors.ts'
import { installLoggerErrorHook } from '#backend/server/reports/error-log-hook.ts'
import { endOrbitersOf } from '#backend/terminals/orbiter-host/end-orbiters-of.ts'
import { removeFreeRuntimes } from '#backend/terminals/runtimes/collect-root.ts'
import { createRuntimeSettings } from '#backend/terminals/runtimes/runtime-settings.ts'
import { schemaVersion } from '#backend/storage/migrations/index.ts'
import { nativeBridgeVersion } from '#common/server/http.ts'
import { agentsLeftExitCode, announceMarker, detachedServerVariable } from '#common/remote/server-files.ts'
import { createSecrets } from '#platform/secrets.ts'
import packageJson from '../../package.json' with { type: 'json' }
import { hostRoot, pagesFolder, readBuildId, readPagesFingerprint, runtimeFolder } from './built-files.ts'
import { openHostFiles } from './host-files.ts'
import { answerServerQuestion, ServerOptionsError, readServerOptions } from './options.ts'

/** A server whose agents keep working without anybody looking stops after so long. */
const maxActiveHours = 24
const { version } = packageJson
/** Where the pages are built while somebody works on them. */
const devServer = process.env.ORVANE_PAGES_SERVER
/**
 * A host root marks a built release. Without one the program runs from its sources, and the host
 * files further down are not used either.
 */
const channel = hostRoot ? releaseChannel : sourceChannel

/** The back end without a window: serves it until it is told to stop or nobody has used it for long enough. */
async function serve(): Promise<void> {
  // A question is answered before the options are read or a log is opened, so it leaves the data
  // folder alone.
  const answer = answerServerQuestion(process.argv.slice(2), version)
  if (answer) return console.log(answer)
  const options = readServerOptions(process.argv.slice(2))
  const { port, host = '127.0.0.1', dataDir, idleShutdownMinutes, isolated, endAgents } = options
  const isDetached = process.env[detachedServerVariable] === '1'
  // It is true of this process alone.
  delete process.env[detachedServerVariable]
  // A root that is set already wins, as in the tests, which pass their own.
  if (isolated) process.env.ORVANE_ORBITER_RUNTIME_ROOT ??= join(dataDir, 'runtimes')
  const logPath = join(dataDir, 'logs', 'server.log')
  const log = configureLogFile(
    { filePath: logPath, level: 'info', mirrorConsoleLevel: false, channel, version },
    probeLogFile(logPath),
  )
  installLoggerErrorHook(log)
  const { logger } = log
  installUncaughtErrorFilter(logger)
  // This run only ends agents and never listens. The log is flushed by hand because process.exit
  // doesn't wait for pending writes, and the exit code tells the caller whether any agents are
  // left.
  if (endAgents) {
    const left = await endOrbitersOf(dataDir, logger)
    await removeFreeRuntimes(createRuntimeSettings({ sourceFolder: dataDir, dataDir, isSourceRun: true }))
    await logger.flush()
    process.exit(left > 0 ? agentsLeftExitCode : 0)
  }

  // Declared before the root, whose options ask for the port through a closure. Until the server
  // listens, that answer is null.
  let server: BackendServer | undefined
  const root = openBackendRoot(
    buildServerRuntimeOptions({
      ...withoutDesktop,
      logPackageHost: { role: 'server' },
      runtimeRoot: runtimeFolder,
      dataDir,
      channel,
      packaged: hostRoot !== null,
      // Updates replace the programs there. Data of the person lies beside them.
      ...(hostRoot && { installRoot: join(hostRoot, 'server') }),
      getLocalServerPort: () => server?.port ?? null,
      logger,
      appInfo: { version },
      secrets: createSecrets({ folder: dataDir }),
    }),
  )
  // Not before this is the only server of the folder: its files would name the wrong one.
  const hostFiles = hostRoot ? openHostFiles(dataDir, schemaVersion) : null
  // An exit handler also covers the paths that call process.exit directly. Only synchronous work
  // gets done in it.
  if (hostFiles) process.on('exit', () => hostFiles.withdraw())
  // The order matters: requests end first, then the root they work on, and the log is flushed last
  // so that it holds what the shutdown wrote. The server may still be undefined when the start
  // failed.
  const stop = async () => {
    await server?.close()
    await root.shutdown({ endSessions: hostFiles ? hostFiles.endsSessions() : !keepsAgents(root.db) })
    await logger.flush()
  }
  // Exits even when stopping fails. As once removes the handler, a second signal of the same kind
  // meets Node's default and ends the process at once.
  const stopAndExit = () => void stop().finally(() => process.exit())
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, stopAndExit)
  if (process.platform === 'win32') hostFiles?.onStopRequest(stopAndExit)
  try {
    server = await startBackendServer({
      root,
      pagesFolder,
      port,
      host,
      version: {
        version,
        buildId: readBuildId(),
        nativeBridgeVersion,
        schemaVersion,
        uiFingerprint: readPagesFingerprint(),
      },
      ...(devServer && { devServer: new URL(devServer) }),
    })
  } catch (err) {
    // The root is open by now, so a port that can't be had must still shut it down before the
    // error goes on.
    await stop()
    throw err
  }
  if (hostFiles) {
    // The port comes from the running server, since the options need not name the one it got.
    const facts = { port: server.port, token: issueDesktopToken(root.db), host }
    hostFiles.announce(facts)
    // Its output may be a log that others can read.
    if (!isDetached) console.log(`${announceMarker} ${JSON.stringify({ ...facts, version: readBuildId() })}`)
  } else {
    console.log(`Orvane is running. Open this address in a browser; it works once:\n${server.createSignInAddress()}`)
    // A constant keeps the type without undefined inside the callback, which the variable declared
    // with let would not. Each sign-in uses up an address, so a fresh one is printed for the next
    // browser.
    const running = server
    running.onSignedIn(() => console.log(`For another browser:\n${running.createSignInAddress()}`))
  }

  createIdleWatchdog({
    getClientCount: server.clientCount,
    hasActiveAgents: () => root.agent.hasBusySessions(),
    hasBusyTerminals: () => root.terminal.hasBusyTerminals(),
    hasRemoteAccess: () => root.tunnel.getState().status !== 'off',
    // Null minutes switch the watchdog off. Infinity only fills the number that the type asks for.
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

/**
 * Keyed by the error codes of Node. A code that is missing here falls through to the general
 * handling.
 */
const listenFailures: Readonly<Record<string, string | undefined>> = {
  EADDRINUSE: 'That port is in use. Name another one with --port.',
  EACCES: 'This account may not open that port. Name one above 1023 with --port.',
  EADDRNOTAVAIL: 'This machine has no such address. Name one of its own with --host.',
  ENOTFOUND: 'Nothing is known of that address. Name one of this machine with --host.',
}

await serve().catch((err: unknown) => {
  const { syscall, code = '' } = err as NodeJS.ErrnoException
  // The syscall is checked because codes are shared: EACCES from listen is about the port, but
  // EACCES from opening a file has the syscall open and must not be explained as a port.
  const listenFailure = syscall === 'listen' || syscall === 'getaddrinfo' ? listenFailures[code] : undefined
  // Refusals that are expected print their message alone, others the whole error with its stack.
  console.error(listenFailure ?? (err instanceof ServerOptionsError || isStartRefusal(err) ? err.message : err))
  process.exit(1)
})
