import type { LaunchErrorCode, SessionError } from '#common/session/record.ts'
import { OrbiterPeerGoneError, OrbiterSpawnError } from '#backend/terminals/orbiter-link/errors.ts'
import { LaunchFailure, PreviousProcessRunningError } from './launch-errors.ts'

type LaunchErrorWire = SessionError & { code: LaunchErrorCode }

/** The error that a failed start, resume, restart or stop leaves with the session. Never fails. */
export function toLaunchErrorWire(error: unknown): LaunchErrorWire {
  const message = error instanceof Error ? error.message : String(error)
  if (error instanceof LaunchFailure) {
    const hostBridged = error instanceof PreviousProcessRunningError && error.hostBridged
    return { code: error.code, message, ...(hostBridged && { hostBridged }) }
  }
  if (error instanceof OrbiterPeerGoneError) return { code: 'session_link_lost', message }
  if (isMissingProgram(error)) return { code: 'binary_missing', message }
  return { code: 'spawn_failed', message }
}

/** No such file, not ours to run, or nothing that this machine runs. */
const missingProgramCodes = new Set(['ENOENT', 'EACCES', 'ENOTDIR', 'ENOEXEC'])

/** Whether an agent's program could not be started at all, here or by its host process. */
export function isMissingProgram(error: unknown): boolean {
  const { code, syscall } = (error ?? {}) as NodeJS.ErrnoException
  const isSpawn = error instanceof OrbiterSpawnError || (error instanceof Error && syscall?.startsWith('spawn'))
  return Boolean(isSpawn) && missingProgramCodes.has(code ?? '')
}
