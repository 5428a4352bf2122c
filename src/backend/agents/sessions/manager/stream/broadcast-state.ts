import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Announces the session as it is now, live or stored. */
export function broadcastSession(_context: ManagerContext, _id: string): void {
  unfinished('broadcastSession')
}
