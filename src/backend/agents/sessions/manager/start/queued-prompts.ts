import type { TransferredPrompt } from '#backend/agents/sessions/chat/queue/queued-prompt.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** The stored queue of a session, for its next object. */
export async function restoreQueuedPrompts(
  _context: ManagerContext,
  _id: string,
): Promise<{ hasRows: boolean; prompts: TransferredPrompt[] }> {
  return unfinished('restoreQueuedPrompts')
}

/** Takes prompts out of the queue, all of them unless said, and says why in the transcript. */
export function dropQueuedPrompts(
  _context: ManagerContext,
  _id: string,
  _reason: string,
  _promptIds?: readonly string[],
): void {
  unfinished('dropQueuedPrompts')
}
