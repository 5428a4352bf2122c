import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import type { ManagerContext } from '../manager-context.ts'
import { endAwaiting } from './awaiting-reattach.ts'

/** Ends the Orbiters of all sessions that have no live object. Whoever fails is reported, and stops none of the others. */
export async function endUnattachedOrbiters(
  context: ManagerContext,
  onFailure: (sessionId: string, err: unknown) => unknown,
): Promise<void> {
  const { db, live, logger, operations, orbiters } = context
  const ids = orbiters ? db.listRecoverableOrbiterSessionIds(orbiters.installId) : []
  const unattached = ids.filter((id) => !live.has(id) && !operations.isDeleted(id))
  await Promise.all(
    unattached.map(async (id) => {
      try {
        await endUnattachedOrbiter(context, id)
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

/** Whoever asks for the same while it is under way gets the same end. */
function endUnattachedOrbiter(context: ManagerContext, id: string): Promise<void> {
  const { db, memory, orbiters } = context
  const pending = memory.orbiterEnds.get(id)
  if (pending) return pending
  const record = db.getOrbiterSession(id)
  if (!record || isStopped(record)) return Promise.resolve()
  if (!orbiters) return Promise.reject(new Error(`Orbiter lifecycle support is unavailable: ${id}`))
  const end = orbiters.stopExisting(id).finally(() => {
    memory.orbiterEnds.delete(id)
    endAwaiting(context, id)
  })
  memory.orbiterEnds.set(id, end)
  return end
}
