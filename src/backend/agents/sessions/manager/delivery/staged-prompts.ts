import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { StartSessionResult } from '#common/session/start-request.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** False when there was nothing to submit. */
export async function submitStagedTerminalPrompt(
  _context: ManagerContext,
  _id: string,
  _expectedDeliveryId: string,
): Promise<boolean> {
  return unfinished('submitStagedTerminalPrompt')
}

/** Brings the first prompt to a terminal session that was just started. */
export async function holdFirstTerminalTurn(
  _context: ManagerContext,
  started: StartSessionResult,
  _prompt: string,
  _options: { attachments?: PromptAttachment[]; origin?: SessionOrigin; reviewItems?: readonly string[] },
): Promise<StartSessionResult> {
  return started
}
