/*
 * Puts a session in the archive at once and ends its agent afterwards. The row is marked in one
 * transaction under a fence and an `archive` operation, and a second half that nobody awaits then
 * ends the agent. That half settles the archive, or puts the old marks back when the end failed
 * for more than doubt about the process. The `end` closure goes from the first half to the second,
 * which has to call it on both ways out, or the session would stay fenced.
 */
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { hasUnconfirmedStop } from '../records/stored-error.ts'
import { assertNotOutside } from '../registry/outside-conversations.ts'
import { endForGood, isUnproven, reportUnproven } from './end-for-removal.ts'
import type { RemovalRoom } from './removal-room.ts'

/** Archives a session. Resolves once the archive mark is stored; the agent ends in the background. */
export async function closeSession(room: RemovalRoom, id: string): Promise<void> {
  const { db, limits, live, logger, operations, stopping } = room
  const message = 'Stop the externally managed agent before archiving its saved session.'
  const isOutside = assertNotOutside(room, id, message) !== undefined
  limits.giveUpFollowUps(id)
  const before = db.getSessionMetadata(id)
  if (before && hasUnconfirmedStop(before) && !live.terminal.has(id)) {
    await stopping.retryUnconfirmedEnd(id).catch((err: unknown) => {
      // Whether that process still runs is no reason to keep the session on the list.
      if (!isUnproven(err)) throw err
    })
  }

  const fence = Symbol('close')
  // Held from before the mark is stored until the agent's end is settled, so that no start can
  // give the session a new agent in between.
  operations.fence.hold(id, fence)
  const endOperation = operations.begin(id, 'archive')
  const end = () => {
    endOperation()
    operations.fence.release(id, fence)
  }
  try {
    db.transaction(() => {
      db.setSessionArchived(id, true)
      db.setSessionSleptAt(id, null)
    })
  } catch (err) {
    end()
    throw err
  }
  announceArchived(room)
  // Not awaited, since the caller has its answer once the mark is stored. The `catch` takes what
  // the second half itself throws, such as a failing write while the marks are put back.
  finishArchive(room, id, { before, isOutside, end }).catch((err: unknown) =>
    logger.error('archive bookkeeping after teardown failed', { sessionId: id, err }),
  )
}

export function announceArchived({ events, roster }: RemovalRoom): void {
  events.emit('archived-sessions-changed', {})
  roster.requestSessionsChanged()
}

async function finishArchive(
  room: RemovalRoom,
  id: string,
  { before, isOutside, end }: { before: SessionMetadata | undefined; isOutside: boolean; end: () => void },
): Promise<void> {
  const { agentVersions, db, events, logger, observed, operations } = room
  try {
    // Archived by mistake, it comes back with all that its person has written.
    await endForGood(room, id)
  } catch (err) {
    const { message } = err as Error
    if (!isUnproven(err)) {
      end()
      if (operations.isShuttingDown) return
      // A session that was archived before the call stays so. Any other gets back its old
      // `sleptAt`, which the transaction had cleared, or null if it had none.
      if (before && !before.archived) {
        db.setSessionArchived(id, false)
        db.setSessionSleptAt(id, before.sleptAt ?? null)
      }
      announceArchived(room)
      logger.error('archive teardown failed', { sessionId: id, err })
      events.emit('session-archive-failed', { sessionId: id, message })
      return
    }
    logger.warn('session archived while its previous process could not be confirmed ended; it was left as it was', {
      sessionId: id,
      reason: message,
    })
    reportUnproven(room, id, err)
  }
  // Has to come before the last announcement, because `listArchivedSessions` leaves out a session
  // whose `archive` operation still runs.
  end()
  if (isOutside) observed.claimSession(id)
  agentVersions.forget(id)
  announceArchived(room)
}
