import type { StartSessionRequest, StartSessionResult } from '#common/session/start-request.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** A start whose agent failed answers too; the session's record tells why. */
export async function startSession(
  _context: ManagerContext,
  _request: StartSessionRequest,
): Promise<StartSessionResult> {
  return unfinished('startSession')
}
