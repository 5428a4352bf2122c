import { isBusy } from '#common/session/state.ts'
import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import { readSessionError } from '#backend/storage/tables/session-facts.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { OrbiterHostError } from '#backend/terminals/orbiter-host/errors.ts'
import type { RetireOutcome } from '#backend/terminals/orbiter-host/orbiter-lifecycle.ts'
import { parseTerminalRecord } from '#backend/terminals/pty/stored-record.ts'
import { markUnseen } from '../registry/mark-unseen.ts'
import { later } from '../registry/ownership.ts'
import { forgetReattachHistory } from './identity-failures.ts'
import type { RecoveryRoom } from './recovery-room.ts'

export const isIdentityUnknown = (err: unknown) =>
  err instanceof OrbiterHostError && err.code === 'orbiter-identity-unknown'

/** Notes that the Orbiter of a stored chat has ended, if it has. Undefined when that can't be told. */
export async function retireChatOrbiter(room: RecoveryRoom, row: SessionMetadata): Promise<RetireOutcome | undefined> {
  const { inbox, logger, orbiters } = room
  const { id, lastState: state } = row
  try {
    const outcome = await orbiters?.retireIfDead(id)
    if (outcome === 'retired') {
      forgetReattachHistory(room, id)
      noteBrokenOff(room, row)
      // The session may have waited for agents of its own until the last back end ended. Whoever knows that it rests
      // hears nothing.
      if (state === 'unread') later(room, id, () => inbox.stateChanged(id, { state, landedQuietly: false }))
    }
    return outcome
  } catch (err) {
    await noteOrbiterFailure(room, row, err)
    logger[isIdentityUnknown(err) ? 'debug' : 'warn']('retiring a dead chat orbiter failed', { sessionId: id, err })
    return undefined
  }
}

/** Notes that the Orbiter of a stored terminal session has ended, if it has. */
export async function retireTerminalOrbiter(
  room: RecoveryRoom,
  row: SessionMetadata,
): Promise<RetireOutcome | undefined> {
  const { db, orbiters } = room
  const { id } = row
  const record = orbiters?.getExisting(id)
  if (!orbiters || !record || !parseTerminalRecord(record.recovery.state)) return undefined
  let outcome: RetireOutcome
  try {
    outcome = await orbiters.retireIfDead(id)
  } catch (err) {
    throw await noteOrbiterFailure(room, row, err)
  }
  if (outcome === 'retired') {
    const { code } = db.getSessionMetadata(id)?.lastTerminalError ?? {}
    if (code === 'spawn_failed' || code === 'orbiter_identity_unknown') db.setSessionTerminalError(id, null)
    forgetReattachHistory(room, id)
    noteBrokenOff(room, row)
  }
  return outcome
}

/** Marks a session whose agent may have ended in the middle of its work, while nobody was there to see it. */
function noteBrokenOff(room: RecoveryRoom, { id, lastState }: SessionMetadata): void {
  const { db, inbox } = room
  if (!lastState || !isBusy(lastState)) return
  markUnseen(room, id)
  // What waits for a usage limit is sent at the reset, and whoever waits for the session hears of it then.
  if (db.getSessionPendingPrompts(id).some(({ quotaHold }) => quotaHold)) return
  later(room, id, () => inbox.stateChanged(id, { state: 'terminated', landedQuietly: false }))
}

/** Keeps with the session why its Orbiter could not be dealt with. The result is the error to raise. */
export async function noteOrbiterFailure(
  { db, records, stopping }: RecoveryRoom,
  row: SessionMetadata,
  error: unknown,
): Promise<unknown> {
  const explained = await stopping.explainBusyOrbiter(row, error)
  if (isIdentityUnknown(explained)) {
    db.setSessionTerminalError(row.id, readSessionError(toLaunchErrorWire(explained)) ?? null)
    records.broadcastSession(row.id)
  }
  return explained
}
