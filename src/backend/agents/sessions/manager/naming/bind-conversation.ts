import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Goes on with a conversation that was begun in an agent program. */
export async function continueConversation(_context: ManagerContext, _input: unknown): Promise<unknown> {
  return unfinished('continueConversation')
}

export async function discardImportedSession(_context: ManagerContext, _id: string): Promise<void> {
  return unfinished('discardImportedSession')
}
