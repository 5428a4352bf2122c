/*
 * Gathers the functions that end, archive, restore and delete sessions into one table and binds
 * that table to a room, which is the object carrying the shared state and services they work on.
 * Callers hold the bound service and need not pass the room themselves. The work itself, and any
 * order of steps it needs, lies in the imported functions.
 */
import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { closeSession } from './archive-session.ts'
import { listArchivedSessions } from './archived-sessions.ts'
import { deleteSession } from './delete-session.ts'
import { discardImportedSession } from './discard-import.ts'
import { stopSession, terminate, stopTaskAgents } from './end-session.ts'
import type { RemovalRoom } from './removal-room.ts'
import { accountRemovalImpact, hasRunningSessions, removeAccountSessions } from './remove-account.ts'
import { removeRepositorySessions, closeUntrackedAgentTerminals } from './remove-repository.ts'
import { restoreSession } from './restore-session.ts'
import { deleteStoredSession } from './stored-session.ts'
import { getLiveSessionsForWorktree, sessionsStillInWorktree } from './worktree-sessions.ts'

/**
 * The Removal type is derived from this table, so adding or dropping an entry changes what callers
 * can reach.
 */
const operations = {
  closeSession,
  listArchivedSessions,
  deleteSession,
  discardImportedSession,
  stopSession,
  terminate,
  stopTaskAgents,
  accountRemovalImpact,
  hasRunningSessions,
  removeAccountSessions,
  removeRepositorySessions,
  closeUntrackedAgentTerminals,
  restoreSession,
  deleteStoredSession,
  getLiveSessionsForWorktree,
  sessionsStillInWorktree,
}

/** Stops, archives and deletes sessions, one by one or with their task, worktree, repository or account. */
export type Removal = RoomService<typeof operations>

export function createRemoval(neighbours: RemovalRoom): Removal {
  return bindRoom(neighbours, operations)
}
