/*
 * Reconnects a session on the user's word that its earlier process has ended, where that can't be
 * found out from here. Depending on what is recorded, it either stops the session with that
 * confirmation or retires the Orbiter's record; if neither case applies, it refuses. Only after
 * that succeeds are the stored error and the reattach history cleared and the reconnect requested,
 * so a failure on the way leaves both in place.
 */
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { OrbiterHostError } from '#backend/terminals/orbiter-host/errors.ts'
import type { OrbiterLifecycle } from '#backend/terminals/orbiter-host/orbiter-lifecycle.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import type { ManagerContext } from '../manager-context.ts'
import { assertMayStart } from '../ownership.ts'
import { requestReconnect, type ReconnectResult } from '../reconnect/reconnect-session.ts'
import { forgetReattachHistory } from '../recovery/identity-failures.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import { broadcastSession } from '../stream/broadcast-state.ts'
import { stop } from './stop-session.ts'
import { recordProcessStillRunning } from './unconfirmed-stops.ts'

/** The user says that an earlier process which can't be looked at from here has ended. */
export async function resumeAnyway(context: ManagerContext, id: string): Promise<ReconnectResult> {
  const { db, orbiters } = context
  assertMayStart(context, id)
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  // The stored record still serves when there is no Orbiter lifecycle or it knows none for this
  // session.
  const record = orbiters?.getExisting(id) ?? db.getOrbiterSession(id)
  if (row.lastTerminalError?.hostBridged && record?.hostBridge) {
    await stop(context, id, { deliberate: true, grace: false, hostAgentConfirmedByUser: true })
  } else if (record && !isStopped(record) && (!orbiters || !(await canBeRead(orbiters, record)))) {
    if (!orbiters) throw new Error(`Orbiter lifecycle support is unavailable: ${id}`)
    await retireByUser(context, orbiters, row, record)
  } else {
    throw new Error('Only a session whose earlier process cannot be read can resume anyway')
  }

  // Reads the row again, because the steps above may have changed its error. Only this one code is
  // cleared; another error stays.
  if (db.getSessionMetadata(id)?.lastTerminalError?.code === 'orbiter_identity_unknown') {
    db.setSessionTerminalError(id, null)
    context.memory.spawnErrors.delete(id)
    broadcastSession(context, id)
  }
  forgetReattachHistory(context, id)
  return requestReconnect(context, id, undefined, { catchUp: { fetchIntent: 'user' } })
}

/**
 * False means that the user's word is needed. An Orbiter that is alive gives true, one in an
 * unknown state false. If it is dead, the agent decides: noted and found dead gives true, unknown
 * or never noted gives false.
 */
async function canBeRead(orbiters: OrbiterLifecycle, record: OrbiterSessionRecord): Promise<boolean> {
  const orbiter = await orbiters.orbiterLiveness(record)
  if (orbiter !== 'dead') return orbiter === 'alive'
  // Of an agent that was never noted, nobody can tell whether it outlived its Orbiter.
  return record.agent !== null && (await orbiters.identityLiveness(record.agent)) !== 'unknown'
}

async function retireByUser(
  context: ManagerContext,
  orbiters: OrbiterLifecycle,
  row: SessionMetadata,
  record: OrbiterSessionRecord,
): Promise<void> {
  const { id: sessionId } = row
  const { agent, incarnationId, orbiter } = record
  try {
    const outcome = await orbiters.retireIfDead(sessionId, { processEndConfirmedByUser: true })
    // An Orbiter that turns out to run was not retired, so the warning below would be untrue. The
    // caller goes on to reconnect.
    if (outcome === 'running') return
  } catch (err) {
    if (!(err instanceof OrbiterHostError)) throw err
    // The user's word doesn't cover every failure. Only a busy Orbiter, or an unproven host agent
    // whose Orbiter is dead, is turned into the session's own error; others pass through
    // unchanged.
    const isHostAgent = err.unproven === 'host-agent' && (await orbiters.orbiterLiveness(record)) === 'dead'
    if (err.code !== 'busy' && !isHostAgent) throw err
    const failure = recordProcessStillRunning(context, row, undefined, { hostBridged: isHostAgent })
    // Has to follow the recording above, because it copies the error from the session's row.
    showOnTerminal(context, sessionId)
    throw failure
  }
  context.logger.warn('previous process confirmed ended by the user; it was not signalled', {
    sessionId,
    incarnationId,
    orbiterPid: orbiter.pid,
    agentPid: agent?.pid ?? null,
  })
}

function showOnTerminal({ db, live, terminals }: ManagerContext, id: string): void {
  const terminal = live.terminal.get(id)
  // Only a terminal that already shows an error gets the new one; in other states it is left as it
  // is.
  if (terminal?.state !== 'errored') return
  terminal.lastError = db.getSessionMetadata(id)?.lastTerminalError
  terminals.emitStateChanged(terminal)
}
