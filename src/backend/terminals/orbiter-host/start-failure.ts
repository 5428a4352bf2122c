import type { LaunchErrorCode, SessionError } from '#common/session/record.ts'
import { OrbiterPeerGoneError, OrbiterRejectedError, OrbiterSpawnError } from '../orbiter-link/errors.ts'
import { isDiskFull } from '../runtimes/errors.ts'
import {
  OrbiterClosedBeforeWelcomeError,
  OrbiterExecError,
  OrbiterHostError,
  OrbiterLaunchPreparationError,
} from './errors.ts'
import { describeLaunchFailure } from './launch-failure-record.ts'

/** Describes why a program could not be started, by us or by its Orbiter. Never fails. */
export function describeStartFailure(error: unknown): Pick<SessionError, 'orbiter'> & { code: LaunchErrorCode } {
  const code = startFailureCodeOf(error)
  const orbiter = code === 'orbiter_start_failed' && describeLaunchFailure(error)
  return { code, ...(orbiter && { orbiter }) }
}

function startFailureCodeOf(error: unknown): LaunchErrorCode {
  if (error instanceof OrbiterPeerGoneError) return 'session_link_lost'
  if (isMissingProgram(error)) return 'binary_missing'
  if (error instanceof OrbiterHostError && error.code === 'orbiter-identity-unknown') return 'orbiter_identity_unknown'
  const isOurs = isDiskFull(error) || orbiterErrors.some((kind) => error instanceof kind)
  return isOurs ? 'orbiter_start_failed' : 'spawn_failed'
}

/** Errors with which an Orbiter reports that it could not start a program. */
const orbiterErrors = [
  OrbiterHostError,
  OrbiterExecError,
  OrbiterLaunchPreparationError,
  OrbiterSpawnError,
  OrbiterClosedBeforeWelcomeError,
  OrbiterRejectedError,
]

/** Error codes for a program that doesn't exist, may not be run, or isn't made for this machine. */
const missingProgramCodes = new Set(['ENOENT', 'EACCES', 'ENOTDIR', 'ENOEXEC'])

/** Whether an agent's own program could not be run, by us or by its Orbiter. */
function isMissingProgram(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const { code, syscall, cause } = error as NodeJS.ErrnoException
  // A cause tells of the agent only when an Orbiter says so: the Orbiter itself is a program too.
  if (error instanceof OrbiterSpawnError || syscall?.startsWith('spawn')) return missingProgramCodes.has(code ?? '')
  return cause instanceof OrbiterSpawnError && isMissingProgram(cause)
}
