import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { createOrbiterInstallation, type OrbiterInstallation } from '#backend/terminals/orbiter-host/installation.ts'
import type { OpenOrbiter } from '#backend/terminals/orbiter-host/orbiter-lifecycle.ts'
import { writeLauncherSource } from '#backend/terminals/runtimes/launcher-source.ts'
import { createMaintenanceTimer } from '#backend/terminals/runtimes/maintenance-timer.ts'
import { runtimeIndexFileName } from '#backend/terminals/runtimes/runtime-index.ts'
import type { ServiceContext } from '../services.ts'

type Context = Pick<
  ServiceContext,
  | 'agentRuntime'
  | 'background'
  | 'dataDir'
  | 'db'
  | 'installRoot'
  | 'logger'
  | 'onRelease'
  | 'orbiterRuntime'
  | 'started'
>

/** Creates the service that keeps agents running while there is no back end. */
export function createOrbiters(context: Context): OrbiterInstallation {
  const { agentRuntime, background, dataDir, db, installRoot, logger, orbiterRuntime } = context
  let { sourceRoot } = orbiterRuntime
  // Only a build brings a runtime along. In a checkout Orbiters start from what this program runs from itself.
  if (!agentRuntime.packaged && !existsSync(join(sourceRoot, runtimeIndexFileName))) {
    sourceRoot = join(dataDir, 'orbiter-source')
    writeLauncherSource(sourceRoot)
  }
  const installation = createOrbiterInstallation({
    db,
    settings: { ...orbiterRuntime, sourceRoot },
    logger: logger.child('orbiter'),
    ...(installRoot !== undefined && { installRoot }),
  })
  /**
   * Prepares a request. One with a launch starts a new Orbiter, so it first waits for the proof that Orbiters run on
   * this machine.
   */
  async function prepare<Request extends OpenOrbiter>(request: Request): Promise<Request> {
    if (!request.launch) return request
    await installation.checkRuntime()
    return {
      ...request,
      assertLaunchCurrent(launch) {
        // Whoever would look after the program is ending.
        if (background.aborted) throw new Error('Orvane is shutting down')
        request.assertLaunchCurrent?.(launch)
      },
    }
  }

  return {
    ...installation,
    open: async (request) => installation.open(await prepare(request)),
    openTerminal: async (request) => installation.openTerminal(await prepare(request)),
  }
}

/**
 * Prepares an Orbiter for the next agent. Once all agents that outlived the last back end are known again, it also
 * deletes runtimes that none of them uses.
 */
export function maintainOrbiterRuntimes(
  orbiters: OrbiterInstallation,
  { background, logger, onRelease, orbiterRuntime, started }: Context,
  recovered: Promise<unknown>,
): void {
  const maintenance = createMaintenanceTimer({
    collectGarbage: () => orbiters.collectGarbage(),
    onError: (err) => logger.warn('orbiter runtimes could not be tidied up', { err }),
  })
  onRelease(() => maintenance.dispose())
  void Promise.allSettled([recovered, started]).then(async () => {
    if (background.aborted) return
    if (orbiterRuntime.terminalPool) await orbiters.checkRuntime()
    maintenance.startAfterRecovery()
  })
}
