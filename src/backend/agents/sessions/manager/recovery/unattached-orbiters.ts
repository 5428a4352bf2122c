import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import { endAwaiting } from './awaiting-reattach.ts'
import type { RecoveryRoom } from './recovery-room.ts'
import { isIdentityUnknown } from './retire-orbiter.ts'

/** Ends the Orbiters of all sessions that have no live object. A failure is reported, and stops none of the others. */
export async function endUnattachedOrbiters(
  room: RecoveryRoom,
  onFailure: (sessionId: string, err: unknown) => unknown,
): Promise<void> {
  const { db, live, logger, operations, orbiters } = room
  const ids = orbiters ? db.listRecoverableOrbiterSessionIds(orbiters.installId) : []
  const unattached = ids.filter((id) => !live.has(id) && !operations.isDeleted(id))
  await Promise.all(
    unattached.map(async (id) => {
      try {
        await endUnattachedOrbiter(room, id)
      } catch (err) {
        try {
          await onFailure(id, err)
        } catch (reportError) {
          logger.warn('recording a failed orbiter end failed', { sessionId: id, err: reportError })
        }
      }
    }),
  )
}

/** Ends the Orbiters of archived sessions: the last back end may have ended before those sessions' agents were gone. */
export async function endArchivedOrbiters(room: RecoveryRoom): Promise<void> {
  const { db, live, logger, operations, orbiters, stopping } = room
  const ids = orbiters ? db.listArchivedOrbiterSessionIds(orbiters.installId) : []
  await Promise.all(
    ids.map(async (id) => {
      try {
        if (!live.has(id) && (await orbiters?.retireIfDead(id)) === 'running') await endUnattachedOrbiter(room, id)
      } catch (err) {
        logger.warn('the agent of an archived session was not ended', { sessionId: id, err })
        // Otherwise every start would tell of a process that may be long gone.
        if (!operations.isShuttingDown && !isIdentityUnknown(err)) stopping.reportEndUnconfirmed(id)
      }
    }),
  )
}

/** Ends an Orbiter. Callers that ask for the same while it is under way wait for the same end. */
function endUnattachedOrbiter(room: RecoveryRoom, id: string): Promise<void> {
  const { db, memory, orbiters } = room
  const pending = memory.orbiterEnds.get(id)
  if (pending) return pending
  const record = db.getOrbiterSession(id)
  if (!record || isStopped(record)) return Promise.resolve()
  if (!orbiters) return Promise.reject(new Error(`Orbiter lifecycle support is unavailable: ${id}`))
  const end = orbiters.stopExisting(id).finally(() => {
    memory.orbiterEnds.delete(id)
    endAwaiting(room, id)
  })
  memory.orbiterEnds.set(id, end)
  return end
}
