import { PreviousProcessRunningError, TerminalStopUnconfirmedError } from '#backend/agents/launch/launch-errors.ts'
import { checkProcessLiveness, type ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import { hasUnconfirmedStop, isUnconfirmedStop } from '../records/stored-error.ts'
import type { StoppingRoom } from './stopping-room.ts'

/**
 * Sessions whose last process may still run, although it was to end. No second one is started for their conversation
 * before the first is proven gone, and none is signalled without proof that it is theirs.
 */

/** Notes that a process may still run the conversation; the result is the error to raise. */
export function recordProcessStillRunning(
  { db, launching, live, logger, records }: StoppingRoom,
  { id, adapterId }: SessionMetadata,
  process?: ProcessIdentity | null,
  { showPid = true, hostBridged = false }: { showPid?: boolean; hostBridged?: boolean } = {},
): PreviousProcessRunningError {
  const name = launching.getAdapterMap().get(adapterId)?.name ?? adapterId
  const error = new PreviousProcessRunningError(name, showPid ? process?.pid : undefined, { hostBridged })
  try {
    const { code, message } = error
    db.updateSessionMetadata(id, {
      lastTerminalError: { code, message, ...(hostBridged && { hostBridged }) },
      ...(process && { unconfirmedProcess: process }),
    })
  } catch (err) {
    logger.warn('failed to record a process still running a conversation', { sessionId: id, err })
  }
  records.dropLaunchFailure(id)
  // An object that let go of its agent knows nothing of this.
  if (live.acp.get(id)?.isLetGo) live.acp.delete(id)
  records.broadcastSession(id)
  return error
}

/** Tells the person of an agent that may still run although its session is about to leave every list. */
export function reportEndUnconfirmed({ db, events, launching, orbiters }: StoppingRoom, sessionId: string): void {
  const row = db.getSessionMetadata(sessionId)
  if (!row) return
  const { adapterId, taskId, unconfirmedProcess } = row
  const label = row.customLabel || row.label || (launching.getAdapterMap().get(adapterId)?.name ?? adapterId)
  const record = orbiters?.getExisting(sessionId)
  const process = record?.hostBridge ? undefined : (unconfirmedProcess ?? record?.agent)
  events.emit('session-end-unconfirmed', { sessionId, taskId, label, pid: process?.pid ?? null })
}

export interface UnconfirmedEndOptions {
  force?: boolean
  /** Whether to count the end of the session. That is done once, by whoever ends it. */
  countEnd?: boolean
  liveProcess?: ProcessIdentity
  hostAgentConfirmedByUser?: boolean
}

/**
 * Ends what may still run of the session. Fails with `PreviousProcessRunningError` as long as a process may run the
 * conversation.
 */
export async function endUnconfirmedStop(
  room: StoppingRoom,
  row: SessionMetadata,
  options: UnconfirmedEndOptions = {},
): Promise<void> {
  if (!hasUnconfirmedStop(row)) return
  if (!(await tryToClose(room, row, options.force))) await requireProcessesGone(room, row, options)
  confirmEnd(room, row, options.countEnd)
}

/** Tries to end the process. True when that has proven that it is gone. */
async function tryToClose(
  { agentTerminals, logger, orbiters }: StoppingRoom,
  { id, terminalId }: SessionMetadata,
  force = false,
): Promise<boolean> {
  if (terminalId) {
    try {
      if ((await agentTerminals.closeTerminalAndWait(terminalId, { force })).status === 'exited') return true
    } catch (err) {
      logger.warn('closing the terminal of an unconfirmed stop failed', { sessionId: id, err })
    }
  }
  const record = orbiters?.getExisting(id)
  if (!orbiters || !record || isStopped(record)) return false
  try {
    await orbiters.stopExisting(id)
    return true
  } catch (err) {
    logger.warn('the orbiter of an unconfirmed stop did not confirm it', { sessionId: id, err })
    return false
  }
}

async function requireProcessesGone(
  room: StoppingRoom,
  row: SessionMetadata,
  { liveProcess, hostAgentConfirmedByUser }: UnconfirmedEndOptions,
): Promise<void> {
  const { hostAgents, logger, orbiters } = room
  const { id, unconfirmedProcess } = row
  const record = orbiters?.getExisting(id)
  const mayRun = async (process: ProcessIdentity) => (await processLiveness(room, process)) !== 'dead'

  if (orbiters && record && orbiters.isForeignIncarnation(record)) {
    const liveness = await orbiters.orbiterLiveness(record)
    if (liveness !== 'dead') {
      const message = 'the orbiter of an unconfirmed stop from another PID namespace is not proven gone'
      logger.info(message, { sessionId: id, liveness })
      throw recordProcessStillRunning(room, row)
    }
    const isOther = unconfirmedProcess && !isSameProcess(unconfirmedProcess, record.agent)
    if (isOther && (await mayRun(unconfirmedProcess))) throw recordProcessStillRunning(room, row, unconfirmedProcess)
  } else {
    const isHostBridged = record?.hostBridge !== undefined
    const agent = record && !isStopped(record) ? record.agent : undefined
    const process = unconfirmedProcess ?? agent ?? liveProcess
    if (process && (await mayRun(process))) {
      throw recordProcessStillRunning(room, row, process, { showPid: !isHostBridged })
    }
    if (record && !isStopped(record) && (await mayRun(record.orbiter))) {
      logger.warn('an unresponsive orbiter outlived its agent', { sessionId: id, pid: record.orbiter.pid })
    }
  }
  if (!record?.hostBridge) return
  if (hostAgentConfirmedByUser) await orbiters?.retireIfDead(id, { hostAgentConfirmedByUser })
  else if (!(await hostAgents.isGone(record, { immediate: true }))) {
    throw recordProcessStillRunning(room, row, undefined, { hostBridged: true })
  }
}

export const isSameProcess = (a: ProcessIdentity, b: ProcessIdentity | null | undefined) =>
  a.pid === b?.pid && a.startIdentity === b.startIdentity

/** Whether a process still runs. Whatever has its pid now is looked at, because that may long be another program. */
export async function processLiveness(
  { orbiters }: Pick<StoppingRoom, 'orbiters'>,
  process: ProcessIdentity,
): Promise<'alive' | 'dead' | 'unknown'> {
  return orbiters ? orbiters.identityLiveness(process) : (await checkProcessLiveness(process)).liveness
}

/** Notes that the session has ended for good, whatever was in doubt. */
export function confirmEnd(
  { db, events, records, track }: StoppingRoom,
  { id }: SessionMetadata,
  countEnd = false,
): void {
  if (isUnconfirmedStop(records.launchFailureOf(id))) records.dropLaunchFailure(id)
  db.updateSessionMetadata(id, {
    lastTerminalError: null,
    unconfirmedProcess: null,
    lastState: 'terminated',
    stoppedAt: new Date().toISOString(),
  })
  if (countEnd) track?.('sessionTerminated', { agentSessionId: id })
  events.emit('session-history-changed', { sessionId: id })
}

/** Tries once more to prove the end of a session's process. True when there was something to prove. */
export async function retryUnconfirmedEnd(
  room: StoppingRoom,
  id: string,
  { countEnd }: { countEnd?: boolean } = {},
): Promise<boolean> {
  const { db, live, operations } = room
  const terminal = live.terminal.get(id)
  if (terminal && !isUnconfirmedStop(terminal.lastError)) return false
  const liveProcess = terminal?.process
  if (terminal) {
    try {
      await live.require(id).teardown('relaunch')
      const row = db.getSessionMetadata(id)
      if (row && hasUnconfirmedStop(row)) confirmEnd(room, row, countEnd)
      return true
    } catch (err) {
      if (!(err instanceof TerminalStopUnconfirmedError)) throw err
      if (operations.owns(id, terminal)) live.terminal.delete(id)
    }
  }
  const row = db.getSessionMetadata(id)
  if (!row || !hasUnconfirmedStop(row)) return terminal !== undefined
  await endUnconfirmedStop(room, row, { countEnd, liveProcess })
  return true
}
