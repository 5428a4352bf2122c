import type { LaunchErrorCode, SessionError } from '#common/session/record.ts'
import { errorMessage } from '#common/text/error-message.ts'
import {
  OrbiterClosedBeforeWelcomeError,
  OrbiterExecError,
  OrbiterHostError,
  OrbiterLaunchPreparationError,
} from '#backend/terminals/orbiter-host/errors.ts'
import { describeLaunchFailure } from '#backend/terminals/orbiter-host/launch-failure-record.ts'
import {
  OrbiterPeerGoneError,
  OrbiterRejectedError,
  OrbiterSpawnError,
} from '#backend/terminals/orbiter-link/errors.ts'
import { LaunchFailure, PreviousProcessRunningError } from './launch-errors.ts'

/** The error that a failed start, resume, restart or stop leaves with the session. Never fails. */
export function toLaunchErrorWire(error: unknown): SessionError & { code: LaunchErrorCode } {
  const message = errorMessage(error)
  const hostBridged = error instanceof PreviousProcessRunningError && error.hostBridged
  const code = launchErrorCodeOf(error)
  const orbiter = code === 'orbiter_start_failed' && describeLaunchFailure(error)
  return { code, message, ...(hostBridged && { hostBridged }), ...(orbiter && { orbiter }) }
}

function launchErrorCodeOf(error: unknown): LaunchErrorCode {
  if (error instanceof LaunchFailure) return error.code
  if (error instanceof OrbiterPeerGoneError) return 'session_link_lost'
  if (isMissingProgram(error)) return 'binary_missing'
  if (error instanceof OrbiterHostError && error.code === 'orbiter-identity-unknown') return 'orbiter_identity_unknown'
  return orbiterErrors.some((kind) => error instanceof kind) ? 'orbiter_start_failed' : 'spawn_failed'
}

/** By which the host of agents says that it could not start one. */
const orbiterErrors = [
  OrbiterHostError,
  OrbiterExecError,
  OrbiterLaunchPreparationError,
  OrbiterSpawnError,
  OrbiterClosedBeforeWelcomeError,
  OrbiterRejectedError,
]

/** No such file, not ours to run, or nothing that this machine runs. */
const missingProgramCodes = new Set(['ENOENT', 'EACCES', 'ENOTDIR', 'ENOEXEC'])

/** Whether an agent's own program could not be run, by us or by its Orbiter. */
export function isMissingProgram(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const { code, syscall, cause } = error as NodeJS.ErrnoException
  // A cause tells of the agent only when an Orbiter says so: the Orbiter itself is a program too.
  if (error instanceof OrbiterSpawnError || syscall?.startsWith('spawn')) return missingProgramCodes.has(code ?? '')
  return cause instanceof OrbiterSpawnError && isMissingProgram(cause)
}
