/*
 * Has an Orbiter that is already running host a program, and keeps the database a step ahead of
 * the process. `hostProgram` settles the lease, prepares the launch, inserts and claims the
 * record, and clears its `spawnPending` mark right before it sends the spawn request. The agent's
 * identity is stored once the Orbiter has answered. A failure at any of these steps goes through
 * `abandon`, whose outcome, together with whether the spawn was requested, decides what the
 * record, the disposition and the thrown error say.
 */
import { isRecord } from '#common/json/read.ts'
import type { HostedLaunch } from '#common/orbiter/frames.ts'
import type { NativeHookLaunchStatus } from './native-hook-launch.ts'
import type { OrbiterHostBridge, OrbiterOwnerKind } from '#backend/storage/ledger/orbiter-sessions.ts'
import { OrbiterSpawnError } from '../orbiter-link/errors.ts'
import { acquireRuntimeLease, revalidateLease } from '../runtimes/lease-files.ts'
import { endOrbiter } from './end-orbiter.ts'
import { OrbiterHostError } from './errors.ts'
import type { HostContext } from './host-context.ts'
import { noteLaunchContext } from './launch-context.ts'
import { OpenedOrbiter } from './opened-orbiter.ts'
import { claimOwner, markStopped, releaseOwner, scopeOf, type OwnedRecord } from './owner-claim.ts'
import { withMarks } from './recovery-marks.ts'
import { addressOf, type StartedOrbiter } from './start-orbiter.ts'

export interface PreparedLaunch {
  launch: HostedLaunch
  /** Set when the program runs outside of the sandbox. */
  hostBridge?: OrbiterHostBridge
}

export interface HostProgramRequest {
  sessionId: string
  ownerKind: OrbiterOwnerKind
  incarnationId: string
  /** The ended incarnation whose place this one takes. */
  replaces?: string
  /**
   * Called after the lease is settled and before a record exists, so a failure in here leaves
   * nothing in the database to settle.
   */
  prepareLaunch(): Promise<PreparedLaunch>
  /**
   * `state` is kept only if it is a record; any other value is dropped when the session is
   * inserted.
   */
  recovery: { version: number; state: unknown }
  /** Fails when the launch is no longer wanted. */
  assertCurrent(): void
  /**
   * Success reports 'submitted', then 'spawned'. A failure ends with 'not-submitted' before the
   * request, and after it with 'no-child', 'stopped' or 'unresolved'.
   */
  onDisposition(disposition: NativeHookLaunchStatus): void
}

/**
 * Has a started Orbiter host a program. The record stands in the database before the program may run, so that no later
 * back end starts a second one. Whatever fails, the Orbiter is ended; if that can't be proven, the record says so.
 */
export async function hostProgram(
  context: HostContext,
  started: StartedOrbiter,
  request: HostProgramRequest,
): Promise<OpenedOrbiter> {
  const { connection } = started
  const onDisposition = (disposition: NativeHookLaunchStatus) => request.onDisposition(disposition)
  // Stays undefined until the claim succeeds. If the claim fails, the new record is left as
  // inserted, with `spawnPending` still set.
  let owned: OwnedRecord | undefined
  let isRequested = false
  try {
    await leaseForSession(started, request)
    const { launch, hostBridge } = await request.prepareLaunch()
    insertRecord(context, started, request, hostBridge)
    owned = await claimOwner(context, context.db.getOrbiterSession(request.sessionId)!)
    // The last chance to call the launch off, as the waits above may have taken a while. Nothing
    // is awaited from here until the spawn request is made, so no other work of this process comes
    // in between.
    request.assertCurrent()
    owned = noteSpawn(context, owned)
    onDisposition({ status: 'submitted', incarnationId: request.incarnationId })
    // Set before the wait, because a request whose answer gets lost may still have started the
    // program.
    isRequested = true
    const { agentPid, processIdentity } = await connection.spawn(launch)
    // Without a start identity the program had ended before anybody could look.
    const agent = processIdentity ?? { pid: agentPid, startIdentity: '' }
    context.db.setOrbiterAgentIdentity({ ...scopeOf(owned), agent, updatedAt: new Date().toISOString() })
    const record = context.db.getOrbiterSession(request.sessionId)!
    onDisposition({ status: 'spawned' })
    return new OpenedOrbiter(context, { ...owned, record }, connection)
  } catch (err) {
    const end = await abandon(context, started)
    // Suppose the spawn request times out. If the Orbiter then follows the stop order, `end` is
    // 'stopped' and the agent counts as gone. If it had already ended by itself, `end` is 'gone',
    // which proves nothing about the agent, so the record is marked and the error becomes
    // 'spawn-unknown'.
    const hadNoAgent = !isRequested || err instanceof OrbiterSpawnError
    const isAgentGone = hadNoAgent || end === 'stopped'
    if (owned) settleRecord(context, owned, isAgentGone)
    if (!isRequested) onDisposition({ status: 'not-submitted' })
    else if (hadNoAgent) onDisposition({ status: 'no-child' })
    else onDisposition({ status: isAgentGone ? 'stopped' : 'unresolved' })
    const failure = isRequested ? describeSpawnFailure(err as Error, isAgentGone) : err
    const runtimeDigest = started.request.runtime.runtimeDigests[0]
    noteLaunchContext(failure, { runtimeDigest, mayRun: end === 'unproven' })
    throw failure
  }
}

/**
 * Takes a lease in the session's name for an Orbiter that was started in advance, whose own lease is in the pool's
 * name.
 */
async function leaseForSession(started: StartedOrbiter, { sessionId, incarnationId }: HostProgramRequest) {
  const { lease, runtimeRoot } = started.lease
  await revalidateLease(started.lease).catch((cause: unknown) => {
    throw new OrbiterHostError('orbiter-lease-missing', 'Orbiter runtime lease is missing', { cause })
  })
  if (lease.sessionId === sessionId && lease.generation === incarnationId) return
  const pooled = started.lease
  // The new lease is taken before the pooled one is released, so that the runtime is never without
  // one. `started.lease` is replaced because `abandon` releases whatever lease stands there.
  started.lease = await acquireRuntimeLease(runtimeRoot, { ...lease, sessionId, generation: incarnationId })
  await pooled.release()
}

function insertRecord(
  { db }: HostContext,
  started: StartedOrbiter,
  request: HostProgramRequest,
  hostBridge: OrbiterHostBridge | undefined,
): void {
  const { sessionId, ownerKind, incarnationId, replaces, recovery } = request
  const { installId, runtime } = started.request
  const session = {
    ...addressOf(started),
    sessionId,
    ownerKind,
    incarnationId,
    installId,
    runtimeRefs: [...runtime.runtimeDigests],
    recovery: { ...recovery, state: { ...(isRecord(recovery.state) && recovery.state), spawnPending: true } },
    ...(hostBridge && { hostBridge }),
    now: new Date().toISOString(),
  }
  // Without `replaces`, the session must have no record yet. With it, the record must still be of
  // that incarnation. Anything else is an 'owner-race', so a record that somebody else put there
  // isn't overwritten.
  const isFree = replaces === undefined && !db.getOrbiterSession(sessionId)
  if (isFree) db.insertOrbiterSession(session)
  else if (!replaces || !db.replaceOrbiterSession({ ...session, expectedIncarnationId: replaces })) {
    throw new OrbiterHostError('owner-race', 'Orbiter incarnation changed while replacing it')
  }
}

/** Notes that the program may run from here on, whatever becomes of this back end. */
function noteSpawn({ db }: HostContext, owned: OwnedRecord): OwnedRecord {
  const { sessionId } = owned.record
  const fields = { spawnPending: null }
  const isNoted = db.setOrbiterRecoveryFields({ ...scopeOf(owned), fields, updatedAt: new Date().toISOString() })
  const record = db.getOrbiterSession(sessionId)
  // Failing here still precedes the request, so the launch counts as not submitted.
  if (!isNoted || !record)
    throw new OrbiterHostError('owner-race', 'Orbiter incarnation changed while starting its agent')
  return { ...owned, record }
}

/** Ends an Orbiter that isn't needed after all. The outcome is that of `endOrbiter`. */
export async function abandon(context: HostContext, started: StartedOrbiter): Promise<'stopped' | 'gone' | 'unproven'> {
  try {
    const end = await endOrbiter(context, addressOf(started), started.connection)
    // Released only once the Orbiter's end is proven. If `endOrbiter` throws, the lease is left in
    // place, as the Orbiter may still be using the runtime.
    await started.lease.release().catch(() => false)
    return end
  } catch (err) {
    const what = started.isPooled ? 'a pooled orbiter that failed its take' : 'an orbiter that failed its launch'
    context.logger.warn(`orbiter: ${what} could not be proven stopped`, { err, pid: started.identity.pid })
    return 'unproven'
  }
}

function describeSpawnFailure(cause: Error, isAgentGone: boolean): OrbiterHostError {
  const options = { cause, spawnRequested: true }
  if (isAgentGone) return new OrbiterHostError('spawn-failed', `Agent could not be started: ${cause.message}`, options)
  const message = 'Agent spawn outcome is unknown; automatic replacement is forbidden'
  return new OrbiterHostError('spawn-unknown', message, options)
}

function settleRecord(context: HostContext, owned: OwnedRecord, isAgentGone: boolean): void {
  const { record } = owned
  try {
    if (isAgentGone) markStopped(context, owned)
    else {
      context.db.setOrbiterRecoveryState({
        ...scopeOf(owned),
        version: record.recovery.version,
        state: withMarks(record, { agentSpawnUnknown: true }),
        updatedAt: new Date().toISOString(),
      })
    }
  } catch (err) {
    // Only logged, so that a failed write neither hides the error of the launch nor keeps the
    // owner from being released below.
    context.logger.debug('orbiter: could not note how a launch failed', { err, sessionId: record.sessionId })
  }
  releaseOwner(context, owned)
}
