import type { SessionUpdate } from '#common/session/updates.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/**
 * Adds updates to a session's transcript. Those of a session without an object are stored and pushed to its readers;
 * `alongside` then joins their transaction.
 */
export function recordUpdates(
  _context: ManagerContext,
  _id: string,
  _updates: readonly SessionUpdate[],
  _alongside?: () => void,
): void {
  unfinished('recordUpdates')
}
