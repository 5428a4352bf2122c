import type { HostContext } from './host-context.ts'
import { OrbiterSpawnError } from '../orbiter-link/errors.ts'
import { OrbiterHostError, PooledTakeRefusedError } from './errors.ts'
import { abandon, hostProgram, type HostProgramRequest } from './host-program.ts'
import { findLaunchContext } from './launch-context.ts'
import { requireRunning } from './liveness.ts'
import type { OpenedOrbiter } from './opened-orbiter.ts'
import { startOrbiter, type StartedOrbiter, type StartOrbiterRequest } from './start-orbiter.ts'
import { awaitTermination } from './termination.ts'
import type { TimeStep } from '../runtimes/timed-step.ts'

/** An Orbiter that was started in advance for a terminal. It always ends with this back end. */
export interface PooledOrbiter extends StartedOrbiter {
  isPooled: true
}

export async function spawnPooled(
  context: HostContext,
  { poolId, ...request }: Omit<StartOrbiterRequest, 'sessionId' | 'incarnationId'> & { poolId: string },
  timeStep: TimeStep,
): Promise<PooledOrbiter> {
  const started = await startOrbiter(context, { ...request, sessionId: poolId, incarnationId: poolId }, timeStep)
  return { ...started, isPooled: true }
}

/** Uses a pooled Orbiter for a launch. Fails with a `PooledTakeRefusedError` when another Orbiter may work better. */
export async function takePooled(
  context: HostContext,
  pooled: PooledOrbiter,
  request: HostProgramRequest,
): Promise<OpenedOrbiter> {
  try {
    // Before it is asked for anything: afterwards nobody could tell whether the program runs.
    await requireRunning(context, pooled.identity)
    if (pooled.connection.phase !== 'ready') throw await pooled.connection.closed
  } catch (err) {
    throw new PooledTakeRefusedError((await abandon(context, pooled)) !== 'unproven', err)
  }
  try {
    return await hostProgram(context, pooled, request)
  } catch (err) {
    throw isFaultOfOrbiter(err) ? new PooledTakeRefusedError(!findLaunchContext(err)?.mayRun, err) : err
  }
}

/** Whether the launch failed because of the Orbiter, with nothing started or everything proven gone. */
const isFaultOfOrbiter = (err: unknown) =>
  err instanceof OrbiterHostError &&
  (err.code === 'orbiter-lease-missing' || (err.code === 'spawn-failed' && !(err.cause instanceof OrbiterSpawnError)))

/** Ends a pooled Orbiter, and answers whether it is proven gone. Without its connection it ends by itself. */
export async function discardPooled(context: HostContext, pooled: PooledOrbiter): Promise<boolean> {
  const { logger } = context
  const { sessionId: poolId } = pooled.request
  pooled.connection.close()
  try {
    await awaitTermination(context, pooled.identity)
  } catch (err) {
    logger.warn("orbiter: kept a pooled orbiter's lease; its exit could not be proven", { poolId, err })
    return false
  }
  await pooled.lease
    .release()
    .catch((err: unknown) => logger.warn('orbiter: failed to release a pooled orbiter lease', { poolId, err }))
  return true
}
