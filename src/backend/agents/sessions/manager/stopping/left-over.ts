import { sleep } from '#backend/foundation/processes/sleep.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { OrbiterHostError } from '#backend/terminals/orbiter-host/errors.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import { hasUnconfirmedStop } from '../records/stored-error.ts'
import type { StopContext } from '../registry/live-sessions.ts'
import type { StoppingRoom } from './stopping-room.ts'
import { confirmEnd, endUnconfirmedStop, recordProcessStillRunning } from './unconfirmed-stops.ts'

const pollMs = 50

/** Ends what still runs of a session without a live object. False when there is nothing. */
export async function endLeftOver(
  room: StoppingRoom,
  id: string,
  { forceRequested }: Pick<StopContext, 'forceRequested'>,
  hostAgentConfirmedByUser?: boolean,
): Promise<boolean> {
  const { db, live, orbiters } = room
  const row = db.getSessionMetadata(id)
  if (!row) return false
  if (hasUnconfirmedStop(row)) {
    await endUnconfirmedStop(room, row, { force: forceRequested(), hostAgentConfirmedByUser })
    return true
  }
  const record = orbiters?.getExisting(id)
  if (!orbiters || !record || isStopped(record) || live.acp.get(id)?.isOrbiterManaged) return false
  try {
    await orbiters.stopExisting(id)
  } catch (err) {
    throw await explainBusyOrbiter(room, row, err)
  }
  if (!live.has(id)) confirmEnd(room, row)
  return true
}

/**
 * Whether the session's Orbiter may run. False once it is proven gone with its agent. Fails when it may have left the
 * agent behind.
 */
export async function hasRunningOrbiter(room: StoppingRoom, id: string): Promise<boolean> {
  const { db, orbiters } = room
  try {
    return (await orbiters?.retireIfDead(id)) === 'running'
  } catch (err) {
    if (await hasAgentFollowed(room, id)) return (await orbiters?.retireIfDead(id)) === 'running'
    const row = db.getSessionMetadata(id)
    throw row ? await explainBusyOrbiter(room, row, err) : err
  }
}

/**
 * Waits for an agent to end whose Orbiter is gone. It has nobody to talk to then, and most end by themselves as soon as
 * they notice.
 */
async function hasAgentFollowed({ orbiters, times }: StoppingRoom, id: string): Promise<boolean> {
  const record = orbiters?.getExisting(id)
  if (!orbiters || !record?.agent || (await orbiters.orbiterLiveness(record)) !== 'dead') return false
  for (let waitedMs = 0; waitedMs < times.agentFollowMs; waitedMs += pollMs) {
    if ((await orbiters.identityLiveness(record.agent)) === 'dead') return true
    await sleep(pollMs)
  }
  return false
}

/** Says that a dead Orbiter may have left its agent behind, in place of the host's own failure. */
export async function explainBusyOrbiter(room: StoppingRoom, row: SessionMetadata, error: unknown): Promise<unknown> {
  const { orbiters } = room
  const record = orbiters?.getExisting(row.id)
  if (!record || !(error instanceof OrbiterHostError)) return error
  const isHostAgent = error.unproven === 'host-agent'
  if (error.code !== 'busy' && !isHostAgent) return error
  // As long as the Orbiter lives, its agent isn't lost, and can be taken up again.
  if ((await orbiters!.orbiterLiveness(record)) !== 'dead') return error
  return isHostAgent
    ? recordProcessStillRunning(room, row, undefined, { hostBridged: true })
    : recordProcessStillRunning(room, row, record.agent, { showPid: record.hostBridge === undefined })
}
