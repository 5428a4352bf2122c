import { lstat } from 'node:fs/promises'
import { dirname } from 'node:path'
import {
  checkProcessLiveness,
  type ProcessLiveness,
  type RecordedProcess,
} from '#backend/foundation/processes/identity.ts'
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { OrbiterConnection } from '../orbiter-link/connection.ts'
import { OrbiterRejectedError } from '../orbiter-link/errors.ts'
import { failureChain } from '../runtimes/errors.ts'
import type { Liveness } from '../runtimes/lease-owner.ts'
import { OrbiterHostError, type OrbiterHostErrorOptions } from './errors.ts'
import type { HostContext } from './host-context.ts'
import { isForeignIncarnation, recordedProcess } from './survival-policy.ts'

/** The endpoint of an Orbiter, and its recorded identity. */
export type OrbiterAddress = Pick<
  OrbiterSessionRecord,
  'endpoint' | 'bearerToken' | 'orbiter' | 'agent' | 'logDirectory' | 'survivalPolicy'
>

export type LivenessProbe = (process: RecordedProcess) => Promise<ProcessLiveness>

export const livenessProbe =
  ({ probe }: HostContext): LivenessProbe =>
  (process) =>
    checkProcessLiveness(process, probe)

/** An error that says which process is in doubt, and why. */
export function identityUnknown(
  message: string,
  { pid }: { pid: number },
  liveness: ProcessLiveness,
  options: OrbiterHostErrorOptions = {},
): OrbiterHostError {
  const reason = liveness.liveness === 'unknown' ? `, ${liveness.reason}` : ''
  return new OrbiterHostError('orbiter-identity-unknown', `${message} (pid ${pid}${reason})`, options)
}

/** Fails unless the process of an Orbiter runs or, with `allowUnknown`, may run. */
export async function requireRunning(
  context: HostContext,
  process: RecordedProcess,
  options: { probe?: LivenessProbe; allowUnknown?: boolean; launch?: boolean; label?: string } = {},
): Promise<'alive' | 'unknown'> {
  const { probe = livenessProbe(context), allowUnknown, launch, label = 'Orbiter' } = options
  const found = await probe(process)
  if (found.liveness === 'dead') throw new OrbiterHostError('orbiter-dead', 'Orbiter process is no longer running')
  if (found.liveness === 'unknown' && !allowUnknown) {
    const doubt = launch ? {} : ({ unproven: 'incarnation' } as const)
    throw identityUnknown(`${label} process identity could not be established`, process, found, doubt)
  }
  return found.liveness
}

export interface EndpointReading {
  liveness: Liveness
  /** Why the state is unknown. */
  cause?: unknown
}

/**
 * Whether an Orbiter lives whose pid belongs to another PID namespace: whoever shows the right token at the endpoint is
 * that Orbiter.
 */
export async function probeEndpoint({ timing }: HostContext, address: OrbiterAddress): Promise<EndpointReading> {
  const { endpoint, bearerToken: token } = address
  try {
    await OrbiterConnection.open({ endpoint, token, probe: true, timeoutMs: timing.connectTimeoutMs })
    return { liveness: 'alive' }
  } catch (cause) {
    // Only another Orbiter would refuse the token.
    if (cause instanceof OrbiterRejectedError && cause.reason !== 'auth') return { liveness: 'alive' }
    return { liveness: (await provesDeath(address, cause)) ? 'dead' : 'unknown', cause }
  }
}

const maxDepth = 4

/**
 * Whether a failed connection proves that the Orbiter is dead. A missing socket proves nothing when the whole folder
 * may be out of sight.
 */
export async function provesDeath({ endpoint, logDirectory }: OrbiterAddress, failure: unknown): Promise<boolean> {
  const codes = failureChain(failure).slice(0, maxDepth).map(codeOf)
  if (codes.includes('ECONNREFUSED')) return true
  if (!codes.includes('ENOENT')) return false
  if (await isFolder(dirname(endpoint))) return true
  return logDirectory !== undefined && (await isFolder(dirname(logDirectory))) && (await isFolder(logDirectory))
}

const isFolder = (path: string) =>
  lstat(path).then(
    (facts) => facts.isDirectory(),
    () => false,
  )

export async function orbiterLiveness(context: HostContext, record: OrbiterSessionRecord): Promise<Liveness> {
  try {
    if (isForeignIncarnation(record)) return (await probeEndpoint(context, record)).liveness
    return (await livenessProbe(context)(recordedProcess(record, record.orbiter))).liveness
  } catch {
    return 'unknown'
  }
}
