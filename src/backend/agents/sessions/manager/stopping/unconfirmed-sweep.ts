/*
 * Frees sessions that are held back by a process which may still run, once that process is proven
 * gone. A sweep takes the doubtful rows one after another through `check`, which skips sessions
 * that somebody else is working on, asks whether the processes live, and then reads everything
 * again, because it may have changed during the waiting. Anything short of a proven end leaves the
 * session for a later sweep.
 */
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import { hasUnconfirmedStop } from '../records/stored-error.ts'
import type { OperationKind } from '../registry/session-operations.ts'
import type { StoppingRoom } from './stopping-room.ts'
import { repeat } from './sweep.ts'
import { confirmEnd, isSameProcess, processLiveness } from './unconfirmed-stops.ts'

/** Looks after such processes again and again. The result ends that. */
export function startUnconfirmedSweep(room: StoppingRoom): () => void {
  const { logger, times } = room
  return repeat(
    times.unconfirmedSweepMs,
    () => sweepUnconfirmedStops(room),
    (err) => logger.error('looking for ended processes failed', { err }),
  )
}

export function sweepUnconfirmedStopsSoon(room: StoppingRoom): void {
  const sweep = () =>
    sweepUnconfirmedStops(room).catch((err: unknown) =>
      room.logger.error('looking for ended processes failed', { err }),
    )
  // The sweep begins after the current callback has finished, and its failures are logged in
  // `sweep`, so the caller neither waits nor fails.
  setImmediate(() => void sweep())
}

/** Frees the sessions whose processes have ended meanwhile. */
export async function sweepUnconfirmedStops(room: StoppingRoom, ids?: ReadonlySet<string>): Promise<void> {
  const { db, logger, operations } = room
  if (operations.isShuttingDown) return
  const rows = db
    .getSessionsWithTerminalError()
    .filter((row) => !row.archived && hasUnconfirmedStop(row) && !operations.isDeleted(row.id))
    .filter(({ id }) => !ids || ids.has(id))
  for (const row of rows) {
    try {
      await check(room, row)
    } catch (err) {
      logger.warn('checking an unconfirmed stop failed', { sessionId: row.id, err })
    }
    if (operations.isShuttingDown) return
  }
}

const overtaking: readonly OperationKind[] = ['spawn', 'reconnect', 'stop']

async function check(room: StoppingRoom, row: SessionMetadata): Promise<void> {
  const { db, events, hostAgents, live, operations, orbiters, records, terminals } = room
  const { id } = row
  const isLeftAlone = () => !operations.fence.has(id) && !overtaking.some((kind) => operations.has(id, kind))
  const entry = live.get(id)
  const terminal = live.terminal.get(id)
  const proof = terminal?.state === 'errored' ? terminals.unconfirmedStopProof(terminal) : undefined
  // A live session is passed over unless it is an errored terminal with a proof and at most one
  // owned terminal, since the proof speaks for one process only.
  if (!isLeftAlone() || (entry && (!proof || terminal!.ownedTerminalIds.size > 1))) return

  const record = orbiters?.getExisting(id)
  const process = row.unconfirmedProcess ?? record?.agent
  // With neither an identity to look at nor a stopped mark, nothing could prove the end.
  if (!process && !(record && isStopped(record))) return
  if (proof && process && !isSameProcess(process, proof.identity)) return

  // If a new incarnation takes over during the waiting, the text differs afterwards, and the newer
  // process is not declared ended.
  const before = fingerprint(row, record)
  for (const identity of [process, record?.orbiter]) {
    // `unknown` counts like `alive`: only `dead` for both the agent and the Orbiter lets the check
    // go on.
    if (identity && (await processLiveness(room, identity)) !== 'dead') return
  }
  if (record && !(await hostAgents.isGone(record))) return

  const current = db.getSessionMetadata(id)
  const isSame =
    current &&
    !current.archived &&
    hasUnconfirmedStop(current) &&
    fingerprint(current, orbiters?.getExisting(id)) === before &&
    live.get(id) === entry &&
    isLeftAlone()
  if (!isSame || operations.isShuttingDown || operations.isDeleted(id)) return
  if (terminal && proof) {
    if (await terminals.retireUnconfirmedStop(terminal, proof))
      events.emit('session-history-changed', { sessionId: id })
  } else {
    // The sweep is what ends the session here, so it also counts the end.
    confirmEnd(room, current, true)
    records.broadcastSession(id)
  }
}

/** A text that changes with everything that the doubt rests on. */
const fingerprint = (
  { lastTerminalError, unconfirmedProcess }: SessionMetadata,
  record: OrbiterSessionRecord | undefined,
) => JSON.stringify([lastTerminalError, unconfirmedProcess, record?.incarnationId, record && isStopped(record)])
