import { isBusy } from '#common/session/state.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import type { SequencedUpdate, SessionHistoryPage } from '#common/session/stream.ts'
import type { SessionUpdate, TurnClosedUpdate } from '#common/session/updates.ts'
import { hasUnconfirmedStop } from '../records/stored-error.ts'
import type { HistoryRoom } from './history-room.ts'

/**
 * The entry that ends the transcript of a session which can't end its turn any more. It is made up at each read, never
 * stored.
 */
export function closingEntryFor(
  { db, live, observed, operations, orbiters }: HistoryRoom,
  id: string,
): TurnClosedUpdate | undefined {
  const isLive = live.acp.has(id) || live.terminal.get(id)?.processConfirmedGone === false
  if (isLive || operations.has(id, 'start') || operations.has(id, 'spawn') || operations.has(id, 'reconnect'))
    return undefined
  const outside = observed.getSessionByOrvaneId(id)
  if (outside) {
    const scope = outside.state === 'terminated' ? 'process' : 'turn'
    return isBusy(outside.state) ? undefined : { type: 'turn_closed', scope, outcome: 'failed' }
  }
  const row = db.getSessionMetadata(id)
  const orbiter = orbiters?.getExisting(id)
  // The session's agent may still be at work, and go on with the turn once it is found again.
  const isAtWork = orbiter !== undefined && !isStopped(orbiter) && row?.lastState !== 'terminated'
  const mayGoOn = row && (hasUnconfirmedStop(row) || isAtWork)
  return row && !mayGoOn ? { type: 'turn_closed', scope: 'process', outcome: 'failed' } : undefined
}

/** Whether the last entry of a transcript says already what the closing entry would. */
export function endsLike(last: SessionUpdate, { scope, outcome }: TurnClosedUpdate): boolean {
  if (last.type === 'error') return true
  return last.type === 'turn_closed' && (last.scope === 'process' || (last.scope === scope && last.outcome === outcome))
}

/**
 * The epoch of a history with a closing entry. It differs from the log's own, so that readers start over once the
 * session goes on.
 */
export const closedEpoch = (epoch: string, { scope, outcome }: TurnClosedUpdate) =>
  `${epoch}~closed:${scope}:${outcome}`

/** The log that an epoch belongs to, whatever was added to close it. */
export const logOfEpoch = (epoch: string): string => epoch.split('~')[0]!

export function appendClosingEntry(page: SessionHistoryPage, entry: TurnClosedUpdate | undefined): SessionHistoryPage {
  const last = page.updates.at(-1)
  if (!entry || page.epoch === null || !last || endsLike(last.update, entry)) return page
  const lastSeq = page.lastSeq + 1
  const closing: SequencedUpdate = { seq: lastSeq, update: entry, at: null }
  return { ...page, epoch: closedEpoch(page.epoch, entry), lastSeq, updates: [...page.updates, closing] }
}
