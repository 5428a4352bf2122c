import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import type { RecoveryRoom } from './recovery-room.ts'

/** Shows sessions whose agents outlived the last back end as starting, until they are found again. */

/**
 * Marks the sessions that seem to have an agent. It looks only at what is quick to see, so that the first page shows it
 * already.
 */
export function markAwaitingReattach(room: RecoveryRoom, candidates: readonly string[]): void {
  const { background, logger, operations, orbiters, times } = room
  try {
    for (const id of candidates) {
      const record = orbiters?.getExisting(id)
      if (!record) continue
      const { orbiter, agent } = record
      const seemsAlive = isPidTaken(orbiter.pid) && (agent === null || isPidTaken(agent.pid))
      if (orbiters!.isForeignIncarnation(record) || seemsAlive) operations.begin(id, 'reattach')
    }
  } catch (err) {
    logger.warn('failed to read which orbiter sessions await reattach', { err })
    for (const id of candidates) operations.drop(id, 'reattach')
  }
  if (operations.sessionsWith('reattach').length === 0) return
  const timer = setTimeout(() => {
    for (const id of operations.sessionsWith('reattach')) endAwaiting(room, id)
  }, times.reattachWaitMs).unref()
  background.defer(() => clearTimeout(timer))
}

export function endAwaiting({ operations, records }: RecoveryRoom, id: string): void {
  if (!operations.has(id, 'reattach')) return
  operations.drop(id, 'reattach')
  if (!operations.isShuttingDown) records.broadcastSession(id)
}
