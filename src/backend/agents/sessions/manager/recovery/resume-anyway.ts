/*
 * Lets a user's word stand in for a check that can't be made, and then reconnects the session.
 * Behind a host bridge the session is stopped with that confirmation; otherwise the Orbiter's
 * record is retired, provided that its state can't be read. Only after that are the stored error
 * and the reattach history cleared and the reconnect requested, so a refusal on the way leaves
 * them in place.
 */
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { OrbiterHostError } from '#backend/terminals/orbiter-host/errors.ts'
import type { OrbiterLifecycle } from '#backend/terminals/orbiter-host/orbiter-lifecycle.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import type { ReconnectResult } from '#common/session/session-requests.ts'
import { assertMayStart } from '../registry/ownership.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import { forgetReattachHistory } from './identity-failures.ts'
import type { RecoveryRoom } from './recovery-room.ts'

/** Resumes a session whose earlier process can't be looked at from here, because the user says that it has ended. */
export async function resumeAnyway(room: RecoveryRoom, id: string): Promise<ReconnectResult> {
  const { db, orbiters, reconnecting, records, stopping } = room
  assertMayStart(room, id)
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  const record = orbiters?.getExisting(id) ?? db.getOrbiterSession(id)
  if (row.lastTerminalError?.hostBridged && record?.hostBridge) {
    await stopping.stop(id, { deliberate: true, grace: false, hostAgentConfirmedByUser: true })
  } else if (record && !isStopped(record) && (!orbiters || !(await canBeRead(orbiters, record)))) {
    if (!orbiters) throw new Error(`Orbiter lifecycle support is unavailable: ${id}`)
    await retireByUser(room, orbiters, row, record)
  } else {
    throw new Error('Only a session whose earlier process cannot be read can resume anyway')
  }

  // Read anew, because the steps above may have changed the stored error. Errors with another code
  // stay.
  if (db.getSessionMetadata(id)?.lastTerminalError?.code === 'orbiter_identity_unknown') {
    db.setSessionTerminalError(id, null)
    records.dropLaunchFailure(id)
    records.broadcastSession(id)
  }
  forgetReattachHistory(room, id)
  return reconnecting.requestReconnect(id, undefined, { catchUp: { fetchIntent: 'user' } })
}

/**
 * True when liveness gives a definite answer, so that the user's word is not needed. An unknown
 * Orbiter gives false at once; for a dead one the agent decides, and an agent that was never noted
 * counts as unreadable.
 */
async function canBeRead(orbiters: OrbiterLifecycle, record: OrbiterSessionRecord): Promise<boolean> {
  const orbiter = await orbiters.orbiterLiveness(record)
  if (orbiter !== 'dead') return orbiter === 'alive'
  // Nobody can tell whether an agent outlived its Orbiter that was never noted.
  return record.agent !== null && (await orbiters.identityLiveness(record.agent)) !== 'unknown'
}

async function retireByUser(
  room: RecoveryRoom,
  orbiters: OrbiterLifecycle,
  row: SessionMetadata,
  record: OrbiterSessionRecord,
): Promise<void> {
  const { logger, stopping } = room
  const { id: sessionId } = row
  const { agent, incarnationId, orbiter } = record
  try {
    const outcome = await orbiters.retireIfDead(sessionId, { processEndConfirmedByUser: true })
    // Nothing was retired, so the log entry below would be untrue; the caller goes on to
    // reconnect.
    if (outcome === 'running') return
  } catch (err) {
    if (!(err instanceof OrbiterHostError)) throw err
    // An unproven host agent counts only once its Orbiter is known to be dead. This and `busy` are
    // stored as a process still running; other errors go up unchanged.
    const isHostAgent = err.unproven === 'host-agent' && (await orbiters.orbiterLiveness(record)) === 'dead'
    if (err.code !== 'busy' && !isHostAgent) throw err
    const failure = stopping.recordProcessStillRunning(row, undefined, { hostBridged: isHostAgent })
    showOnTerminal(room, sessionId)
    throw failure
  }
  logger.warn('previous process confirmed ended by the user; it was not signalled', {
    sessionId,
    incarnationId,
    orbiterPid: orbiter.pid,
    agentPid: agent?.pid ?? null,
  })
}

/**
 * A live terminal carries its own copy of the error, which has to follow the stored one before the
 * change is announced.
 */
function showOnTerminal({ db, live, terminals }: RecoveryRoom, id: string): void {
  const terminal = live.terminal.get(id)
  if (terminal?.state !== 'errored') return
  terminal.lastError = db.getSessionMetadata(id)?.lastTerminalError
  terminals.emitStateChanged(terminal)
}
