import type { StartSessionRequest, StartSessionResult } from '#common/session/start-request.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Starts a chat of the docked assistant. */
export async function startPanelSession(
  _context: ManagerContext,
  _request: StartSessionRequest & { location?: unknown; asker?: unknown; callerId?: string },
): Promise<StartSessionResult> {
  return unfinished('startPanelSession')
}

/** Whether an agent that starts with nobody there would wait for a sign-in. Nothing when that can't be told. */
export async function unattendedSignInBlock(
  _context: ManagerContext,
  _adapterId: string,
  _accountId: string | null,
): Promise<{ accountId: string | null; agentLabel: string | null } | undefined> {
  return unfinished('unattendedSignInBlock')
}
