import type { RecordedProcess } from '#backend/foundation/processes/identity.ts'
import { OrbiterConnection } from '../orbiter-link/connection.ts'
import type { HostContext } from './host-context.ts'
import type { OrbiterAddress } from './liveness.ts'
import { recordedProcess } from './survival-policy.ts'
import { awaitTermination } from './termination.ts'

/**
 * Has an Orbiter end its program and itself, and completes when it is gone. Another back end may be connected to it: who
 * has the token and may not stop it asks nobody.
 */
export async function endOrbiter(
  context: HostContext,
  address: OrbiterAddress,
  connection?: OrbiterConnection,
): Promise<void> {
  // An Orbiter that can't be asked may be gone already, which the wait finds out.
  const asked = await askToStop(context, address, connection).catch((err: unknown) => err)
  connection?.close()
  const orbiter: RecordedProcess = recordedProcess(address, address.orbiter)
  try {
    await awaitTermination(context, orbiter, { endpointOf: address })
  } catch (err) {
    if (asked instanceof Error) (err as Error).cause ??= asked
    throw err
  }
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
