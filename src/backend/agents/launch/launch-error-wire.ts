import type { LaunchErrorCode, SessionError } from '#common/session/record.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { describeStartFailure } from '#backend/terminals/orbiter-host/start-failure.ts'
import { LaunchFailure, PreviousProcessRunningError } from './launch-errors.ts'

/** The error that a failed start, resume, restart or stop leaves with the session. Never fails. */
export function toLaunchErrorWire(error: unknown): SessionError & { code: LaunchErrorCode } {
  const hostBridged = error instanceof PreviousProcessRunningError && error.hostBridged
  const cause = error instanceof LaunchFailure ? { code: error.code } : describeStartFailure(error)
  return { ...cause, message: errorMessage(error), ...(hostBridged && { hostBridged }) }
}
