import { isOver } from '#common/session/state.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { hasUnconfirmedStop } from '../records/stored-error.ts'
import type { LiveSession } from '../registry/live-sessions.ts'
import type { RemovalRoom } from './removal-room.ts'

interface Place {
  worktreeId: string
  worktreePath: string
}

export function getLiveSessionsForWorktree(
  { live }: RemovalRoom,
  worktreeId: string,
  worktreePath: string | null,
): LiveSession[] {
  return live.values().filter(isAt(worktreeId, worktreePath))
}

const isAt = (worktreeId: string, worktreePath: string | null) => (place: Place) =>
  place.worktreeId === worktreeId || (worktreePath !== null && place.worktreePath === worktreePath)

/** Whether a session is being started there that has no live one yet. Its agent counts on what it was told of the place. */
export const isSessionStartingIn = (
  { db, operations }: RemovalRoom,
  worktreeId: string,
  worktreePath: string | null,
): boolean =>
  operations
    .sessionsWith('start')
    .flatMap((id) => db.getSessionMetadata(id) ?? [])
    .some(isAt(worktreeId, worktreePath))

/** The sessions that still run in the worktree once every stop that is under way has ended. */
export async function sessionsStillInWorktree(
  room: RemovalRoom,
  worktreeId: string,
  worktreePath: string | null,
): Promise<SessionRecord[]> {
  const { db, live, operations, records } = room
  const liveThere = () => getLiveSessionsForWorktree(room, worktreeId, worktreePath)
  const unconfirmedThere = () =>
    db
      .getSessionsWithTerminalError()
      .filter((row) => !live.has(row.id) && hasUnconfirmedStop(row))
      .filter(isAt(worktreeId, worktreePath))

  const ids = [...liveThere(), ...unconfirmedThere()].map(({ id }) => id)
  await Promise.all(ids.map((id) => operations.whenSettled(id, ['stop', 'terminate'])))
  const unconfirmed = await Promise.all(unconfirmedThere().map((row) => stillUnconfirmed(room, row)))
  const running = liveThere()
    .filter(({ state }) => !isOver(state))
    .flatMap(({ id }) => live.get(id) ?? [])
    .map((entry) => records.liveSessionRecord(entry))
  return [...running, ...unconfirmed.filter((record) => record !== undefined)]
}

async function stillUnconfirmed(
  { db, logger, records, stopping }: RemovalRoom,
  { id }: SessionMetadata,
): Promise<SessionRecord | undefined> {
  try {
    await stopping.retryUnconfirmedEnd(id)
    return undefined
  } catch (err) {
    logger.info('a session whose stop was never confirmed may still run in a worktree', { sessionId: id, err })
    const row = db.getSessionMetadata(id)
    return row && records.storedSessionRecord(row)
  }
}
