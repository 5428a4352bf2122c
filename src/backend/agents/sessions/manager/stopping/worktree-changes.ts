import { sleepUnlessUsed } from './idle-sleep.ts'
import { isKeptAwake } from './keep-awake.ts'
import type { StoppingRoom } from './stopping-room.ts'

/**
 * Puts agents to sleep whose worktree's folder is gone. One that rests would make the folder anew with its next edit,
 * so it sleeps until it is written to. A busy one is left alone, since it may be the one that took the folder away.
 * Never fails.
 */
export async function restWhereFolderIsGone(room: StoppingRoom, worktreeId: string): Promise<void> {
  for (const { id } of room.db.getSessionsAtWorktree(worktreeId)) {
    try {
      if (!(await isKeptAwake(room, id, Date.now()))) await sleepUnlessUsed(room, id)
    } catch (err) {
      room.logger.warn('an agent goes on in a folder that is gone', { sessionId: id, err })
    }
  }
}

/** Moves the sessions of a worktree to its new place. Never fails. */
export async function followWorktree(
  room: StoppingRoom,
  formerWorktreeId: string,
  { id: worktreeId, path: worktreePath }: { id: string; path: string },
): Promise<void> {
  for (const { id } of room.db.getSessionsAtWorktree(formerWorktreeId))
    room.db.updateSessionMetadata(id, { worktreeId, worktreePath })
  room.roster.requestSessionsChanged()
  await restWhereFolderIsGone(room, worktreeId)
}
