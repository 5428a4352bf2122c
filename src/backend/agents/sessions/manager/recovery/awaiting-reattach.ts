import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import type { ManagerContext } from '../manager-context.ts'
import { broadcastSession } from '../stream/broadcast-state.ts'

/** Sessions whose agents outlived the last back end are shown as starting until they are found again. */

export const awaitsReattach = ({ memory }: ManagerContext, id: string): boolean => memory.awaitingReattach.has(id)

/** Looks only at what is quick to see, so that the first page shows it already. */
export function markAwaitingReattach(context: ManagerContext, candidates: readonly string[]): void {
  const { background, db, limits, logger, memory, orbiters } = context
  try {
    const owners = new Map(db.listOrbiterSessionOwnerPids().map((pids) => [pids.sessionId, pids]))
    for (const id of candidates) {
      const pids = owners.get(id)
      const record = orbiters?.getExisting(id)
      if (!pids || !record) continue
      const seemsAlive = isPidTaken(pids.orbiterPid) && (pids.agentPid === null || isPidTaken(pids.agentPid))
      if (orbiters!.isForeignIncarnation(record) || seemsAlive) memory.awaitingReattach.add(id)
    }
  } catch (err) {
    logger.warn('failed to read which orbiter sessions await reattach', { err })
    memory.awaitingReattach.clear()
  }
  if (memory.awaitingReattach.size === 0) return
  const timer = setTimeout(() => {
    for (const id of memory.awaitingReattach) endAwaiting(context, id)
  }, limits.reattachWaitMs).unref()
  background.defer(() => clearTimeout(timer))
}

export function endAwaiting(context: ManagerContext, id: string): void {
  if (context.memory.awaitingReattach.delete(id) && !context.memory.isShuttingDown) broadcastSession(context, id)
}
