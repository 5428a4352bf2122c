import type { LaunchErrorCode, SessionError } from '#common/session/record.ts'
import { LaunchFailure, PreviousProcessRunningError } from './launch-errors.ts'

/** The error that a failed start, resume, restart or stop leaves with the session. Never fails. */
export function toLaunchErrorWire(error: unknown): SessionError & { code: LaunchErrorCode } {
  const message = error instanceof Error ? error.message : String(error)
  if (error instanceof LaunchFailure) {
    const hostBridged = error instanceof PreviousProcessRunningError && error.hostBridged
    return { code: error.code, message, ...(hostBridged && { hostBridged }) }
  }
  return { code: 'spawn_failed', message }
}
