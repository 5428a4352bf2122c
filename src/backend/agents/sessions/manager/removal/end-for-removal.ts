import { PreviousProcessRunningError, TerminalStopUnconfirmedError } from '#backend/agents/launch/launch-errors.ts'
import { OrbiterHostError, type OrbiterHostErrorCode } from '#backend/terminals/orbiter-host/errors.ts'
import type { OperationKind } from '../registry/session-operations.ts'
import type { StopOptions } from '../stopping/stop-session.ts'
import type { RemovalRoom } from './removal-room.ts'

/** Operations that may be about to give the session an agent. */
const starting: readonly OperationKind[] = ['spawn', 'reconnect', 'reconnect-request', 'restart']

/**
 * Ends a session that nobody may start again from here on, with all that was being started of it. True when a process
 * was ended.
 */
export async function endForGood(
  { live, operations, stopping }: RemovalRoom,
  id: string,
  options: StopOptions = {},
): Promise<boolean> {
  const stopForGood = () => stopping.stop(id, { announce: false, deliberate: true, ...options })
  // First, since a start waits for as long as its agent does.
  const hasEnded = await stopForGood()
  await operations.whenSettled(id, starting)
  return (live.has(id) && (await stopForGood())) || hasEnded
}

/** Ends a session that is removed. `delete` leaves nothing of it on the disk; with `stop` it can be resumed. */
export async function endForRemoval(room: RemovalRoom, id: string, mode: 'delete' | 'stop'): Promise<void> {
  assertArtifactsRemovable(room, id)
  await endForGood(room, id, { grace: false, keepsQueue: mode === 'stop' })
  await removeArtifacts(room, id, mode)
}

export function assertArtifactsRemovable({ db, orbiters }: RemovalRoom, id: string): void {
  if (db.getOrbiterSession(id) && !orbiters) throw new Error(`Orbiter artifact cleanup is unavailable: ${id}`)
}

async function removeArtifacts({ orbiters }: RemovalRoom, id: string, mode: 'delete' | 'stop'): Promise<void> {
  await orbiters?.removeStoppedArtifacts(id, { sessionDirectory: mode === 'delete' })
}

const unprovenCodes = new Set<OrbiterHostErrorCode>([
  'busy',
  'orbiter-identity-unknown',
  'stop-unconfirmed',
  'unresponsive',
])

/** Whether a failure only says that a process may still run. */
export const isUnproven = (err: unknown) =>
  err instanceof PreviousProcessRunningError ||
  err instanceof TerminalStopUnconfirmedError ||
  (err instanceof OrbiterHostError && unprovenCodes.has(err.code))

/**
 * Tells the person that a process may still run, which they may have to end by hand. The close of a terminal has told
 * them already.
 */
export function reportUnproven({ stopping }: RemovalRoom, id: string, err: unknown): void {
  if (!(err instanceof TerminalStopUnconfirmedError)) stopping.reportEndUnconfirmed(id)
}

/**
 * Ends a session that is deleted. One whose process can't be proven gone is deleted all the same; true when a process
 * was ended.
 */
export async function endForDelete(room: RemovalRoom, id: string): Promise<boolean> {
  const { db, logger } = room
  assertArtifactsRemovable(room, id)
  try {
    const hasEnded = await endForGood(room, id, { keepsQueue: false })
    await removeArtifacts(room, id, 'delete')
    return hasEnded
  } catch (err) {
    if (!isUnproven(err)) throw err
    const record = db.getOrbiterSession(id)
    reportUnproven(room, id, err)
    logger.warn('session deleted while its previous process could not be confirmed ended; it was not signalled', {
      sessionId: id,
      incarnationId: record?.incarnationId,
      orbiterPid: record?.orbiter.pid,
      agentPid: record?.agent?.pid ?? null,
      reason: (err as Error).message,
    })
    return false
  }
}
