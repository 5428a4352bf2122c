import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Finds the agents that outlived the last back end. Calls during a run share it; false once the back end shuts down. */
export async function recoverOrbiterSessions(_context: ManagerContext): Promise<boolean> {
  return unfinished('recoverOrbiterSessions')
}

/** The session's agent runs on and is about to be found again. */
export function awaitsReattach(_context: ManagerContext, _id: string): boolean {
  return false
}

export function forgetReattachHistory(_context: ManagerContext, _id: string): void {}
