import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** An empty prompt that makes the agent look at its inbox. */
export async function deliverInboxPointer(_context: ManagerContext, _id: string): Promise<string> {
  return unfinished('deliverInboxPointer')
}

export async function readInboxNow(_context: ManagerContext, _id: string): Promise<string> {
  return unfinished('readInboxNow')
}
