import type { ManagerContext } from '../manager-context.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { PreviousProcessRunningError } from '#backend/agents/launch/launch-errors.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ReconnectResult } from '../reconnect/reconnect-session.ts'
import { unfinished } from '../unfinished.ts'

const unconfirmedCodes = new Set<string | undefined>(['terminal_stop_unconfirmed', 'previous_process_running'])

/** A process of the session may still run. */
export const hasUnconfirmedStop = ({ lastTerminalError }: SessionMetadata) =>
  unconfirmedCodes.has(lastTerminalError?.code)

/** Notes that a process may still run the conversation; the result is the error to raise. */
export function recordProcessStillRunning(
  _context: ManagerContext,
  _row: SessionMetadata,
  _process?: ProcessIdentity,
  _options: { showPid?: boolean; hostBridged?: boolean } = {},
): PreviousProcessRunningError {
  return unfinished('recordProcessStillRunning')
}

export interface UnconfirmedEndOptions {
  force?: boolean
  countEnd?: boolean
  liveProcess?: ProcessIdentity
  hostAgentConfirmedByUser?: boolean
}

/** Fails with `PreviousProcessRunningError` as long as a process may run the conversation. Nothing to do without one. */
export async function endUnconfirmedStop(
  _context: ManagerContext,
  _row: SessionMetadata,
  _options: UnconfirmedEndOptions = {},
): Promise<void> {}

/** True when it had something to do. */
export async function retryUnconfirmedEnd(
  _context: ManagerContext,
  _id: string,
  _options: { countEnd?: boolean } = {},
): Promise<boolean> {
  return unfinished('retryUnconfirmedEnd')
}

/** The user takes the risk that an earlier process still runs. */
export async function resumeAnyway(_context: ManagerContext, _id: string): Promise<ReconnectResult> {
  return unfinished('resumeAnyway')
}
