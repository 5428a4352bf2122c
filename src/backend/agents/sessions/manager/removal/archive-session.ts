import type { ManagerContext } from '../manager-context.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { unfinished } from '../unfinished.ts'

/** Completes once the archive mark is stored; the agent ends in the background. */
export async function closeSession(_context: ManagerContext, _id: string): Promise<void> {
  return unfinished('closeSession')
}

/** What a list of archived sessions shows of one that can be restored. */
export function listArchivedSessions(_context: ManagerContext, _rows: readonly SessionMetadata[]): unknown[] {
  return unfinished('listArchivedSessions')
}
