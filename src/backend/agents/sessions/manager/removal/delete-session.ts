import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Completes when nothing of the session is left. */
export async function deleteSession(_context: ManagerContext, _id: string): Promise<void> {
  return unfinished('deleteSession')
}
