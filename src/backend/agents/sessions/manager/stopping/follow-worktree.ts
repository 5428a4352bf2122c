import { sleepUnlessUsed } from './idle-sleep.ts'
import { isKeptAwake } from './keep-awake.ts'
import type { StoppingRoom } from './stopping-room.ts'

/**
 * The sessions of a worktree that was moved go on at its new place. An agent that rests would make the old folder anew with
 * its next edit, so it sleeps until it is written to. A busy one may be the one that moved it. Never fails.
 */
export async function followWorktree(
  room: StoppingRoom,
  formerWorktreeId: string,
  { id: worktreeId, path: worktreePath }: { id: string; path: string },
): Promise<void> {
  const { db, logger, roster } = room
  for (const { id } of db.getAllSessionMetadata().filter((row) => row.worktreeId === formerWorktreeId)) {
    db.updateSessionMetadata(id, { worktreeId, worktreePath })
    try {
      if (!(await isKeptAwake(room, id, Date.now()))) await sleepUnlessUsed(room, id)
    } catch (err) {
      logger.warn('an agent goes on where its worktree was before', { sessionId: id, err })
    }
  }
  roster.requestSessionsChanged()
}
