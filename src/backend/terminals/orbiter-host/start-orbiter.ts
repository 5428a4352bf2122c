/*
 * Starts one Orbiter as a detached process and answers with an open connection to it and the lease
 * held in its name. The request is checked and the paths are prepared first; then the back end
 * reserves the runtime files, spawns the program, learns its start identity, takes a second lease
 * for it and hands the reservation over, and only then connects. The order keeps the runtime files
 * under a lease from before the spawn until the return. When a step after the reservation fails,
 * the process is killed, and the leases are given up only once its end is proven.
 */
import { randomBytes } from 'node:crypto'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import type { OrbiterSettings } from '#common/orbiter/settings.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { probeProcessIdentity, type ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { OrbiterConnection } from '../orbiter-link/connection.ts'
import { acquireRuntimeLease, handOverReservation, type HeldLease, type LeaseRequest } from '../runtimes/lease-files.ts'
import { stderrFileName } from '../runtimes/session-folders.ts'
import type { TimeStep } from '../runtimes/timed-step.ts'
import { connectOrbiter } from './connect.ts'
import { OrbiterHostError } from './errors.ts'
import { poll, type HostContext } from './host-context.ts'
import { noteLaunchContext } from './launch-context.ts'
import { livenessProbe, type OrbiterAddress } from './liveness.ts'
import { prepareOrbiterPaths, validateOrbiterRuntime, type OrbiterPaths, type OrbiterRuntime } from './orbiter-paths.ts'
import { requireOwnIdentity } from './owner-claim.ts'
import { spawnDetached, type DetachedProcess } from './spawn-detached.ts'
import { readStderrTail } from './stopped-artifacts.ts'
import { awaitPidExit } from './termination.ts'
import { requireDetachPolicy, writeSurvivalPolicy, type DetachPolicy } from './survival-policy.ts'

export interface StartOrbiterRequest extends DetachPolicy {
  /** The session for which the Orbiter is started; the pool has an id of its own for it until it is taken. */
  sessionId: string
  /**
   * Becomes the `generation` of both leases.
   */
  incarnationId: string
  installId: string
  paths: OrbiterPaths
  runtime: OrbiterRuntime
}

/** An Orbiter that runs, hosts nothing yet, and ends when this connection does. */
export interface StartedOrbiter {
  request: StartOrbiterRequest
  bearerToken: string
  identity: ProcessIdentity
  connection: OrbiterConnection
  /**
   * The lease whose holder is the Orbiter, not the back end's reservation, which was handed over
   * during the start.
   */
  lease: HeldLease
  /** Whether it was started in advance. */
  isPooled?: boolean
}

/**
 * Leaves the connection out of its input because `startOrbiter` needs the address in order to
 * connect. The agent is null since nothing is hosted yet.
 */
export const addressOf = ({
  request,
  bearerToken,
  identity,
}: Omit<StartedOrbiter, 'connection' | 'lease'>): OrbiterAddress & { survivalPolicy: string } => ({
  endpoint: request.paths.endpoint,
  logDirectory: request.paths.logDirectory,
  bearerToken,
  orbiter: identity,
  agent: null,
  survivalPolicy: writeSurvivalPolicy(detachPolicyOf(request)),
})

/**
 * Picks the two policy members by name, because callers pass a whole start request: spreading that
 * would write its paths and ids into the stored policy and the lease. Without a timeout the member
 * is left out, not set to undefined.
 */
const detachPolicyOf = ({ ephemeral, maxDetachedMs }: DetachPolicy): DetachPolicy => ({
  ephemeral,
  ...(maxDetachedMs !== undefined && { maxDetachedMs }),
})

export async function startOrbiter(
  context: HostContext,
  request: StartOrbiterRequest,
  timeStep: TimeStep,
): Promise<StartedOrbiter> {
  const { paths, runtime } = request
  // Comes before any work on the disk, so an ephemeral request without a timeout fails with
  // nothing to undo.
  requireDetachPolicy(request)
  await prepareOrbiterPaths(paths, context.sockets)
  await validateOrbiterRuntime(runtime)
  const lease = leaseOf(request)
  const { runtimeRoot } = runtime
  // From here on the runtimes stay, whoever collects them.
  const reservation = await acquireRuntimeLease(runtimeRoot, {
    ...lease,
    holder: 'backend',
    owner: await requireOwnIdentity(context),
  })
  // Both are declared outside the `try` so that the `catch` can tell how far the start came.
  let orbiterLease: HeldLease | undefined
  let process: DetachedProcess | undefined
  try {
    const bearerToken = randomBytes(32).toString('hex')
    process = await spawnOrbiter(request, bearerToken)
    // A pid can be reused by another process, so the lease and the address need the start identity
    // as well.
    const identity = await awaitStartIdentity(context, process.pid)
    // Taken before the reservation is handed over; the other way round, there would be a moment
    // when no lease covers the files.
    orbiterLease = await acquireRuntimeLease(runtimeRoot, { ...lease, holder: 'orbiter', owner: identity })
    const identityLiveness = async (owner: ProcessIdentity) => (await livenessProbe(context)(owner)).liveness
    await timeStep('lease.release', () => handOverReservation(reservation, orbiterLease!, { identityLiveness }))
    // Returns on a timeout too, so a silent Orbiter is not rejected here: the attempt to connect
    // decides.
    await awaitReady(process, context.timing.operationMs)
    const address = addressOf({ request, bearerToken, identity })
    const connection = await connectOrbiter(context, address, { startup: true })
    return { request, bearerToken, identity, connection, lease: orbiterLease }
  } catch (err) {
    // Read before the kill below, whose SIGKILL could otherwise be noted as the reason for the
    // failure.
    const exitSignal = process?.exitSignal()
    // Without a process the spawn itself failed, and there is nothing to wait for.
    const isGone = !process || (await killStarted(context, process))
    noteLaunchContext(err, {
      ...(exitSignal && { exitSignal }),
      stderrTail: (await readStderrTail(paths.logDirectory)).stderrTail,
      runtimeDigest: runtime.runtimeDigests[0],
      mayRun: !isGone,
    })
    // An Orbiter that may still run keeps its leases, as it may still use the runtime files.
    // `allSettled` keeps a failed release from replacing the error of the start.
    if (isGone) await Promise.allSettled([reservation.release(), orbiterLease?.release()])
    throw err
  }
}

function leaseOf(request: StartOrbiterRequest): Omit<LeaseRequest, 'holder' | 'owner'> {
  const { installId, sessionId, incarnationId: generation, runtime } = request
  const runtimeDigests = [...runtime.runtimeDigests]
  return { installId, sessionId, generation, runtimeDigests, ...detachPolicyOf(request) }
}

/**
 * Variables that the Orbiter itself needs. It passes nothing of its own environment on to the program that it hosts.
 */
const neededVariables = ['PATH', 'HOME', 'LANG', 'TMPDIR', 'TEMP', 'TMP', 'SystemRoot', 'windir', 'USERPROFILE']

async function spawnOrbiter(request: StartOrbiterRequest, token: string): Promise<DetachedProcess> {
  const { paths, runtime, maxDetachedMs } = request
  // The settings hold the token, so they travel as JSON through standard input and not in the
  // arguments or the environment.
  const settings: OrbiterSettings = {
    endpoint: paths.endpoint,
    token,
    folder: paths.privateDirectory,
    ...(maxDetachedMs !== undefined && { maxDetachedMs }),
  }
  // The flag `wx` fails when the file exists, so each start needs a log folder without earlier
  // error output.
  const stderr = await open(join(paths.logDirectory, stderrFileName), 'wx', 0o600)
  try {
    return await spawnDetached(runtime.orbiterCommand, [], {
      cwd: paths.privateDirectory,
      env: Object.fromEntries(
        neededVariables.flatMap((name) => {
          // This is the global `process`, unlike in `startOrbiter`, where a local variable hides
          // it.
          const value = process.env[name]
          return value === undefined ? [] : [[name, value]]
        }),
      ),
      input: JSON.stringify(settings),
      stderr: stderr.fd,
    })
  } finally {
    // The child has its own copy of the descriptor by now, since `spawnDetached` is awaited until
    // the spawn has succeeded or failed.
    await stderr.close()
  }
}

/** Kills an Orbiter that hosts nothing yet, so that nothing is lost. */
function killStarted(context: HostContext, process: DetachedProcess): Promise<boolean> {
  // Only sends the signal; the wait that follows proves the end. A timeout and an unreadable pid
  // both give false, so this promise doesn't reject and the caller keeps its first error.
  process.kill()
  return awaitPidExit(context, process.pid).then(
    () => true,
    () => false,
  )
}

async function awaitReady({ ready }: DetachedProcess, timeoutMs: number): Promise<void> {
  const patience = new AbortController()
  await Promise.race([ready, sleep(timeoutMs, patience)])
  patience.abort()
}

/**
 * Asks again while the probe can't tell, but stops at once when the process is dead. The two
 * failures have different codes, which `describeStartFailure` reports as `orbiter_start_failed`
 * for a dead one and `orbiter_identity_unknown` for the other.
 */
async function awaitStartIdentity({ probe, timing }: HostContext, pid: number): Promise<ProcessIdentity> {
  const identity = await poll(timing, async () => {
    const found = await probeProcessIdentity(pid, probe)
    if (found.status === 'dead') throw new OrbiterHostError('orbiter-dead', 'Orbiter exited during startup')
    return found.status === 'found' ? found.identity : undefined
  })
  if (identity) return identity
  throw new OrbiterHostError('orbiter-identity-unknown', 'Orbiter start identity could not be established')
}
