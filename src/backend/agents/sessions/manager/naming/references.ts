import type { PromptAttachment } from '#common/session/attachments.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Whether the session looks up itself what a prompt refers to in Orvane. */
export function readsOrvaneReferences(_context: ManagerContext, _id: string): boolean {
  return true
}

/** Adds files for what the prompt refers to and the session can't look up. */
export async function attachReferenceSnapshots(
  _context: ManagerContext,
  _id: string,
  _prompt: string,
  attachments: PromptAttachment[],
  _promptId?: string,
  _options: { readsOrvane?: boolean; taskId?: string } = {},
): Promise<PromptAttachment[]> {
  return attachments
}

/** False when nothing came into the terminal. */
export async function pasteReference(_context: ManagerContext, _id: string, _text: string): Promise<boolean> {
  return unfinished('pasteReference')
}
