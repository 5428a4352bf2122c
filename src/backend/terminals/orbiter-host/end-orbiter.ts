import type { RecordedProcess } from '#backend/foundation/processes/identity.ts'
import { OrbiterConnection } from '../orbiter-link/connection.ts'
import { findOrbiterLease } from '../runtimes/lease-files.ts'
import { OrbiterHostError } from './errors.ts'
import type { HostContext } from './host-context.ts'
import { requireHostAgentEnded } from './host-scope.ts'
import type { OrbiterAddress } from './liveness.ts'
import { markStopped, releaseOwner, type OwnedRecord } from './owner-claim.ts'
import { parseLogDirectory } from './session-directory.ts'
import { recordedProcess } from './survival-policy.ts'
import { assertEnded, awaitTermination, isExistingEnded } from './termination.ts'

/**
 * Makes an Orbiter end its program and itself, also while another back end is connected to it, and completes when it is
 * gone. `stopped`: it followed the order, so its program is gone, too. `gone`: it had ended before, and its program may
 * still run.
 */
export async function endOrbiter(
  context: HostContext,
  address: OrbiterAddress,
  connection?: OrbiterConnection,
): Promise<'stopped' | 'gone'> {
  // An Orbiter that can't be asked may be gone already, which the wait finds out.
  const failure = await askToStop(context, address, connection).then(
    () => undefined,
    (err: unknown) => err,
  )
  connection?.close()
  const orbiter: RecordedProcess = recordedProcess(address, address.orbiter)
  try {
    await awaitTermination(context, orbiter, { endpointOf: address })
  } catch (err) {
    if (failure) (err as Error).cause ??= failure
    throw err
  }
  return failure ? 'gone' : 'stopped'
}

async function askToStop(
  { timing }: HostContext,
  { endpoint, bearerToken: token }: OrbiterAddress,
  connection?: OrbiterConnection,
): Promise<void> {
  if (connection && connection.phase !== 'closed') {
    try {
      return await connection.stop()
    } catch {
      // The way through a new connection is still open.
    }
  }
  const { operationMs } = timing
  const options = { endpoint, token, timeoutMs: operationMs, operationTimeoutMs: operationMs }
  const visitor = await OrbiterConnection.open(options, true)
  try {
    await visitor.stop()
  } finally {
    visitor.close()
  }
}

/** Ends an incarnation, proves that nothing of it is left, and notes that in the database. */
export async function endOwnedOrbiter(
  context: HostContext,
  owned: OwnedRecord,
  connection?: OrbiterConnection,
): Promise<void> {
  const { record } = owned
  if ((await endOrbiter(context, record, connection)) === 'stopped') {
    await assertEnded(context, record)
    await requireHostAgentEnded(context, record)
  } else if (!(await isExistingEnded(context, record))) {
    throw new OrbiterHostError('busy', 'Orbiter did not exit after confirmed fencing')
  }
  const current = context.db.getOrbiterSession(record.sessionId)
  if (current?.incarnationId === record.incarnationId) markStopped(context, { ...owned, record: current })
  if (!record.logDirectory) return
  const { root } = parseLogDirectory(record.logDirectory)
  // Whatever keeps the lease file from going, the next collection finds its owner dead.
  const lease = await findOrbiterLease(root, record.incarnationId).catch(() => undefined)
  await lease?.release().catch(() => false)
}

/** `endOwnedOrbiter` for an incarnation that was claimed only for this. */
export async function endAndRelease(context: HostContext, owned: OwnedRecord): Promise<void> {
  try {
    await endOwnedOrbiter(context, owned)
  } finally {
    releaseOwner(context, owned)
  }
}
