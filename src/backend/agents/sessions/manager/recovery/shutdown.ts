import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** From here on nothing is started. */
export function beginShutdown({ memory }: ManagerContext): void {
  memory.isShuttingDown = true
}

/** The agents run on, and the next back end finds them. */
export async function detachOrbitersForShutdown(_context: ManagerContext): Promise<void> {
  return unfinished('detachOrbitersForShutdown')
}

export async function endOrbitersForShutdown(_context: ManagerContext): Promise<void> {
  return unfinished('endOrbitersForShutdown')
}

/** Saves and ends every session, without waiting for the agents. */
export function terminateAll(_context: ManagerContext): void {
  unfinished('terminateAll')
}
