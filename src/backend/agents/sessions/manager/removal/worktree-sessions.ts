/*
 * Finds the sessions that occupy a worktree, matched by its id or its path. One function gives a
 * quick view of live and starting sessions. The other builds on it: it waits for stops under way,
 * tries again to end sessions whose stop was never confirmed, and returns records of what may
 * still be running.
 */
import { isOver, type SessionState } from '#common/session/state.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { hasUnconfirmedStop } from '../records/stored-error.ts'
import type { RemovalRoom } from './removal-room.ts'

interface Place {
  worktreeId: string
  worktreePath: string
}

/**
 * The kinds of operation during which a session may not be live yet, though its agent is on the
 * way.
 */
const starts = ['start', 'spawn', 'reconnect', 'reattach', 'admission'] as const

/**
 * The sessions that live in a worktree. Those that are only being started count, too, because their agents rely on what
 * they were told of the place.
 */
export function getLiveSessionsForWorktree(
  { db, live, operations }: RemovalRoom,
  worktreeId: string,
  worktreePath: string | null,
): { id: string; state: SessionState }[] {
  const isThere = isAt(worktreeId, worktreePath)
  // The set counts a session once even if it is in two of these operations, say 'start' and
  // 'spawn'. Live ones are left out because they are listed with their real state below.
  const starting = new Set(starts.flatMap((kind) => operations.sessionsWith(kind)).filter((id) => !live.has(id)))
  return [
    ...live.values().filter(isThere),
    ...Array.from(starting, (id) => db.getSessionMetadata(id))
      .filter((row) => row !== undefined && isThere(row))
      .map((row) => ({ id: row!.id, state: 'spawning' as const })),
  ]
}

/**
 * A null path matches by id alone. Otherwise either match is enough.
 */
const isAt = (worktreeId: string, worktreePath: string | null) => (place: Place) =>
  place.worktreeId === worktreeId || (worktreePath !== null && place.worktreePath === worktreePath)

/** The sessions that still run in the worktree, or are about to, once every stop that is under way has ended. */
export async function sessionsStillInWorktree(
  room: RemovalRoom,
  worktreeId: string,
  worktreePath: string | null,
): Promise<SessionRecord[]> {
  const { db, live, operations, records } = room
  // Both lookups are functions because they run twice: once to learn which stops to wait for, and
  // again afterwards, when the answer may have changed.
  const liveThere = () => getLiveSessionsForWorktree(room, worktreeId, worktreePath)
  const unconfirmedThere = () =>
    db
      .getSessionsWithTerminalError()
      .filter((row) => !live.has(row.id) && hasUnconfirmedStop(row))
      .filter(isAt(worktreeId, worktreePath))

  const ids = [...liveThere(), ...unconfirmedThere()].map(({ id }) => id)
  await Promise.all(ids.map((id) => operations.whenSettled(id, ['stop', 'terminate'])))
  // Queried afresh, so a stop confirmed during the wait is not tried again.
  const unconfirmed = await Promise.all(unconfirmedThere().map((row) => stillUnconfirmed(room, row)))
  const running = liveThere()
    .filter(({ state }) => !isOver(state))
    .map(({ id }) => {
      // A session that is only starting has no live entry, so its record is built from the stored
      // row. If that is gone too, the result is undefined and is filtered out at the end.
      const entry = live.get(id)
      const row = entry ? undefined : db.getSessionMetadata(id)
      return entry ? records.liveSessionRecord(entry) : row && records.storedSessionRecord(row)
    })
  return [...running, ...unconfirmed].filter((record) => record !== undefined)
}

async function stillUnconfirmed(
  { db, logger, records, stopping }: RemovalRoom,
  { id }: SessionMetadata,
): Promise<SessionRecord | undefined> {
  try {
    // Returning without an error counts as ended, so the session no longer stands in the way.
    await stopping.retryUnconfirmedEnd(id)
    return undefined
  } catch (err) {
    logger.info('a session whose stop was never confirmed may still run in a worktree', { sessionId: id, err })
    // Read again after the attempt, since the row may have changed or been deleted meanwhile.
    // Without a row there is nothing to report.
    const row = db.getSessionMetadata(id)
    return row && records.storedSessionRecord(row)
  }
}
