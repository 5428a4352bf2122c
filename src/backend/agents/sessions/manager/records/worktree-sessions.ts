/*
 * Finds the sessions that occupy a worktree: live ones, and stored ones whose stop was never
 * confirmed. Before it answers, it waits for the stops under way and tries once more to end the
 * unconfirmed ones, so that only what is left gets reported as records.
 */
import type { SessionRecord } from '#common/session/record.ts'
import { isOver } from '#backend/agents/sessions/chat/stream.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ManagerContext } from '../manager-context.ts'
import type { LiveSession } from '../registry/live-sessions.ts'
import { hasUnconfirmedStop, retryUnconfirmedEnd } from '../stopping/unconfirmed-stops.ts'
import { openListing } from './listing.ts'
import { liveSessionRecord } from './live-record.ts'
import { storedSessionRecord } from './stored-record.ts'

interface Place {
  worktreeId: string
  worktreePath: string
}

export function getLiveSessionsForWorktree(
  { live }: ManagerContext,
  worktreeId: string,
  worktreePath: string | null,
): LiveSession[] {
  return live.values().filter(isAt(worktreeId, worktreePath))
}

/**
 * Either match is enough. With a null path only the id counts, so that places are never matched by
 * a missing path.
 */
const isAt = (worktreeId: string, worktreePath: string | null) => (place: Place) =>
  place.worktreeId === worktreeId || (worktreePath !== null && place.worktreePath === worktreePath)

/** Those that still run there once every stop that is under way has ended. */
export async function sessionsStillInWorktree(
  context: ManagerContext,
  worktreeId: string,
  worktreePath: string | null,
): Promise<SessionRecord[]> {
  const { live, memory, operations } = context
  // Both lookups are functions because they run again after the wait, when the stops may have
  // changed the answer. The second leaves out live sessions, which the first covers.
  const liveThere = () => getLiveSessionsForWorktree(context, worktreeId, worktreePath)
  const unconfirmedThere = () =>
    context.db
      .getSessionsWithTerminalError()
      .filter((row) => !live.has(row.id) && hasUnconfirmedStop(row))
      .filter(isAt(worktreeId, worktreePath))

  const ids = [...liveThere(), ...unconfirmedThere()].map(({ id }) => id)
  // A stop that fails must not reject the whole call; its session simply turns up again in the
  // lookups below.
  await Promise.allSettled(
    ids.flatMap((id) => [operations.whenSettled(id, ['stop']), memory.terminations.get(id) ?? Promise.resolve()]),
  )
  const unconfirmed = await Promise.all(unconfirmedThere().map((row) => stillUnconfirmed(context, row)))
  // Nothing is awaited from here on, so the listing and the running sessions belong to the same
  // moment.
  const listing = openListing(context, 'many')
  const running = liveThere()
    .filter(({ state }) => !isOver(state))
    .flatMap(({ id }) => live.get(id) ?? [])
    .map((entry) => liveSessionRecord(context, entry, listing))
  return [...running, ...unconfirmed.filter((record) => record !== undefined)]
}

/**
 * Gives undefined once the end is confirmed. A retry that throws means that the process may still
 * run, so the session is reported instead of the error being passed on.
 */
async function stillUnconfirmed(context: ManagerContext, { id }: SessionMetadata): Promise<SessionRecord | undefined> {
  const { db, logger } = context
  try {
    await retryUnconfirmedEnd(context, id)
    return undefined
  } catch (err) {
    logger.info('a session whose stop was never confirmed may still run in a worktree', { sessionId: id, err })
    // Read anew, since the retry may have changed the row. If it is gone, the caller filters the
    // undefined out.
    const row = db.getSessionMetadata(id)
    return row && storedSessionRecord(context, row, openListing(context, 'one'))
  }
}
