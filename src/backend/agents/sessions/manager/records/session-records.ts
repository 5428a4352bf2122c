import type { SessionRecord } from '#common/session/record.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { LiveSession } from '../registry/live-sessions.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Every session that pages list. */
export function listSessions(_context: ManagerContext): SessionRecord[] {
  return unfinished('listSessions')
}

export function listTaskSessions(_context: ManagerContext, _taskId: string): SessionRecord[] {
  return unfinished('listTaskSessions')
}

export function findSessionRecord(
  _context: ManagerContext,
  _id: string,
  _row?: SessionMetadata,
): SessionRecord | undefined {
  return unfinished('findSessionRecord')
}

export function getLiveSessionsForWorktree(
  _context: ManagerContext,
  _worktreeId: string,
  _worktreePath: string | null,
): LiveSession[] {
  return unfinished('getLiveSessionsForWorktree')
}

/** Those that still run there once every stop that is under way has ended. */
export async function sessionsStillInWorktree(
  _context: ManagerContext,
  _worktreeId: string,
  _worktreePath: string | null,
): Promise<SessionRecord[]> {
  return unfinished('sessionsStillInWorktree')
}
