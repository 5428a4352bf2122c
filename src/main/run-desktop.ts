import { readFileSync } from 'node:fs'
import { settings } from '#contract/settings/values.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { isStartRefusal, openBackendRoot } from '#backend/server/backend-root.ts'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import {
  buildServerRuntimeOptions,
  sourceChannel,
  type ServerRuntimeOptions,
} from '#backend/server/lifecycle/runtime-options.ts'
import { noDesktopPorts } from '#backend/server/stand-ins.ts'
import type { Shell } from '#platform/shell.ts'
import { hostScriptFile, pagesFolder, readBuildId, runtimeFolder } from '#server/built-files.ts'
import { createDesktop } from './desktop.ts'
import type { GpuLaunchGuard } from './gpu-guard/gpu-launch-guard.ts'
import { killOrphanAgentProcesses } from './start/orphan-agents.ts'
import type { StartMarks } from './start/start-marks.ts'
import { createTokenEncryptor } from './start/token-encryptor.ts'
import { createShellState } from './windows/shell-state.ts'

export interface RunDesktopOptions {
  version: string
  dataDir: string
  logger: ScopedLogger
  marks: StartMarks
  shell: Shell
  /** Rejects where no window can open. */
  shellStart: Promise<void>
  gpuGuard: GpuLaunchGuard
}

/** A browser that keeps dying helps nobody. */
const maxCrashes = 3
const crashPeriodMs = 60_000

/** Opens the back end and its windows, and sees to it that they end together. */
export async function runDesktop(options: RunDesktopOptions): Promise<{ showWindow: () => void }> {
  const { version, dataDir, logger, marks, shell, shellStart, gpuGuard } = options
  const { mark, flushMarks } = marks
  const state = createShellState()

  const { tokenEncryptor } = await createTokenEncryptor({ safeStorage: shell.secrets, mark, flushMarks })
  const root = await openOrExit(
    options,
    buildServerRuntimeOptions({
      ...noDesktopPorts,
      logPackageHost: { role: 'desktop app', getShellVersion: () => shell.app.runtimeVersion },
      trash: (path) => shell.open.trash(path),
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

  shell.app.onExit(async () => {
    gpuGuard.endJudging()
    state.windowState?.close()
    await state.internalServer?.close()
    await root.shutdown()
    await logger.flush()
  })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => void shell.app.exit())

  const windows = await createDesktop({
    shell,
    root,
    state,
    logger,
    mark,
    bridgeScript: readFileSync(hostScriptFile, 'utf8'),
  })

  let isServing = false
  /** Where no window can open, any browser will do. */
  const serveBrowsers = async (reason: string) => {
    if (isServing) return
    isServing = true
    logger.warn('no window can open', { reason })
    const page = { version, buildId: readBuildId() }
    state.internalServer = await startBackendServer({ root, pagesFolder, port: 0, version: page })
    const address = state.internalServer.createSignInAddress()
    console.log(`${reason}\nOpen this address in a browser instead; it works once:\n${address}`)
  }
  shell.onAllWindowsClosed(() => {
    if (!isServing) void shell.app.exit()
  })
  let crashes: number[] = []
  shell.onCrashed((reason) => {
    const now = performance.now()
    crashes = [...crashes.filter((at) => now - at < crashPeriodMs), now]
    if (crashes.length <= maxCrashes) windows.restore(state.windowState?.lostJustNow() ?? [])
    else void serveBrowsers(`The browser that shows Orvane keeps ending (${reason}).`)
  })

  const relaunch = { path: process.execPath, args: [...process.execArgv, ...process.argv.slice(1)] }
  gpuGuard.reportAndJudge({ log: logger.child('gpu'), outcome: gpuGuard.settled, relaunch })
  try {
    await shellStart
    mark('browser open')
    const remembered = state.windowState?.recall() ?? []
    const restoresAll = root.db.getSettingParsed(settings['general.restore-windows'].key) !== false
    windows.restore(restoresAll ? remembered : remembered.slice(-1))
    mark('windows open')
    await flushMarks()
  } catch (err) {
    await serveBrowsers((err as Error).message)
  }

  return {
    showWindow() {
      const window = windows.picker.mostRecentWhere(() => true)
      if (window) windows.bringToFront(window)
      else windows.open()
    },
  }
}

async function openOrExit({ shell }: RunDesktopOptions, runtime: ServerRuntimeOptions) {
  try {
    return openBackendRoot(runtime)
  } catch (err) {
    if (!isStartRefusal(err)) throw err
    console.error(err.message)
    await shell.app.exit(1)
    throw err
  }
}
