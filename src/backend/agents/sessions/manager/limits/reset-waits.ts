import { isInTrustedPlace } from '#backend/agents/sessions/chat/places/trusted-place.ts'
import type { LimitCutoff } from '#backend/storage/tables/session-facts.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import type { HeldLimitContinues } from '../records/listing.ts'
import { isResumable, mayStartByItself, runsInTerminal } from '../records/resumable.ts'
import { accountHoldOf, releaseTimeOf, slotOf } from './account-hold.ts'
import { handContinuationToTerminal } from './cut-off-work.ts'
import { isOwedAtReset, settleLimitDecision } from './limit-decisions.ts'
import { limitFallbackOf } from './limit-settings.ts'
import type { LimitsRoom } from './limits-room.ts'
import { endTurnRetry } from './turn-retries.ts'

/** Work that a usage limit cut off, and that goes on by itself when the account's usage resets. */

/** Has the session go on at the reset, and not on another account. Fails without a limit that it could wait for. */
export async function continueSessionAfterReset(room: LimitsRoom, id: string): Promise<{ queued: boolean }> {
  const { db, memory } = room
  const row = db.getSessionMetadata(id)
  const move = memory.deferredMoves.get(id)
  if (!row || !move || move.isRunning) return queueContinuation(room, id)
  const answer = isOwedAtReset(room, id, row.limitCutoff) ? { queued: true } : await queueContinuation(room, id)
  const releaseAt = releaseTimeOf(room, row)
  if (answer.queued) settleLimitDecision(room, id, move.limitAt, { kind: 'waiting', releaseAt })
  return answer
}

async function queueContinuation(room: LimitsRoom, id: string): Promise<{ queued: boolean }> {
  const { db, live, operations, reconnecting } = room
  const row = db.getSessionMetadata(id)
  if (!row || operations.isDeleted(id) || row.archived || !accountHoldOf(room, row)) return { queued: false }
  if (live.terminal.has(id) || (!live.has(id) && runsInTerminal(room, row))) {
    return { queued: storeResetWait(room, id) }
  }
  if (!live.acp.has(id)) {
    if (!isResumable(room, row) || db.getSessionPendingPrompts(id).length > 0) return { queued: false }
    await reconnecting.requestReconnect(id)
  }
  return { queued: live.acp.get(id)?.queueLimitContinuation() === 'queued' }
}

function storeResetWait(room: LimitsRoom, id: string): boolean {
  const { db, logger, records } = room
  const row = db.getSessionMetadata(id)
  const hold = row && accountHoldOf(room, row)
  if (!row || !hold) return false
  const cutoff: LimitCutoff = row.limitCutoff ?? {
    at: Date.now(),
    accountId: row.accountId,
    producedOutput: true,
    requeued: false,
    promptText: '',
    continuation: false,
  }
  try {
    db.setSessionLimitCutoff(id, { ...cutoff, continueAtReset: hold })
  } catch (err) {
    logger.warn('reset wait not stored', { sessionId: id, err })
    return false
  }
  records.broadcastSession(id)
  return true
}

export async function cancelContinueAfterReset(room: LimitsRoom, id: string): Promise<{ cancelled: boolean }> {
  return { cancelled: forgetResetWait(room, id) }
}

/** Keeps the session from going on by itself when its account's usage resets. False when it would not have. */
export function forgetResetWait(room: LimitsRoom, id: string): boolean {
  const { db, operations, records } = room
  const row = db.getSessionMetadata(id)
  if (!row || operations.isDeleted(id)) return false
  const { limitCutoff: cutoff } = row
  if (!cutoff?.continueAtReset && !dropContinuation(room, id)) return false
  // The person may still want the work to go on, under another account for instance. A prompt of theirs waits on.
  const requeued = cutoff?.requeued === true && !cutoff.producedOutput
  if (cutoff) db.setSessionLimitCutoff(id, { ...cutoff, continueAtReset: undefined, requeued })
  records.broadcastSession(id)
  return true
}

/** Takes the continuation out of the session's queue. False when there is none. */
function dropContinuation({ db, live, prompts }: LimitsRoom, id: string): boolean {
  const chat = live.acp.get(id)
  if (chat) return chat.cancelLimitContinuation()
  const waiting = db.getSessionPendingPrompts(id).find(({ limitContinue, quotaHold }) => limitContinue && quotaHold)
  if (waiting) prompts.dropQueuedPrompts(id, 'removed', [waiting.promptId])
  return waiting !== undefined
}

/**
 * Lets the sessions of an account go on, because its usage has reset. `failed`: some session still waits, and is to be
 * tried again.
 */
export async function deliverContinuationsAfterReset(
  room: LimitsRoom,
  adapterId: string,
  accountSlot: string,
): Promise<'ok' | 'failed'> {
  const { db, logger, memory } = room
  const waiting = db
    .getSessionResetWaits()
    .map(({ sessionId }) => db.getSessionMetadata(sessionId))
    .filter((row) => row?.adapterId === adapterId && slotOf(room, row) === accountSlot)
  const deliveries = waiting.map((row) => {
    const { id } = row!
    const running = memory.resetDeliveries.get(id)
    if (running) return running
    const delivery = deliverContinuation(room, id)
      .catch((err: unknown) => {
        logger.warn('the continuation after a reset was not delivered', { sessionId: id, err })
        return false
      })
      .finally(() => memory.resetDeliveries.delete(id))
    memory.resetDeliveries.set(id, delivery)
    return delivery
  })
  return (await Promise.all(deliveries)).every(Boolean) ? 'ok' : 'failed'
}

async function deliverContinuation(room: LimitsRoom, id: string): Promise<boolean> {
  const { db, inbox, live, operations, reconnecting, records } = room
  const settle = () => {
    if (db.getSessionMetadata(id)?.limitCutoff?.continueAtReset) db.setSessionLimitCutoff(id, null)
    return true
  }
  const row = db.getSessionMetadata(id)
  if (!row || operations.isDeleted(id) || row.archived) return settle()
  // A failure would let the whole account wait on. The person can have it continued once they trust the folder.
  if (!isInTrustedPlace(room, row)) return forgetResetWait(room, id)
  const terminal = live.terminal.get(id)
  const isAsleep = !terminal || terminal.state === 'errored'
  if (isAsleep && !live.has(id) && !mayStartByItself(room, row)) return settle()
  const onTurn = () => deliverContinuationsAfterReset(room, row.adapterId, slotOf(room, row))
  if (!inbox.turns.begin(id, 'reset', onTurn)) {
    records.broadcastSession(id)
    return true
  }
  if (isAsleep) {
    const { firstPromptDelivered } = await reconnecting.requestReconnect(id, undefined, { carryLimitContinue: true })
    if (firstPromptDelivered) return settle()
  }
  return (await handContinuationToTerminal(room, id, { resetWait: true })) !== 'failed' && settle()
}

export function limitWaitingOf(
  room: LimitsRoom,
  record: SessionRecord,
  row: SessionMetadata | undefined,
  held: () => HeldLimitContinues,
): SessionRecord['limitWaiting'] {
  if (record.external) return undefined
  if (record.limitWaiting) return record.limitWaiting
  const hold = accountHoldOf(room, record)
  const stored = row?.limitCutoff?.continueAtReset
  if (stored) return { releaseAt: hold ? hold.releaseAt : stored.releaseAt }
  const continuation = hold && !room.live.has(record.id) ? held().get(record.id) : undefined
  return continuation && { releaseAt: hold?.releaseAt ?? continuation.releaseAt }
}

/** What an agent in a terminal tells of a turn that a usage limit ended. */
export interface TerminalLimitTurn {
  producedOutput: boolean
  promptText: string
  origin?: SessionOrigin
  continuation: boolean
}

/** Remembers a turn that a usage limit cut off in a terminal, and whether it goes on at the reset. */
export function noteTerminalLimitTurn(
  room: LimitsRoom,
  session: TerminalAgentSession,
  turn: TerminalLimitTurn,
): LimitCutoff | undefined {
  const { db, logger, operations, records } = room
  const { id, accountId } = session
  if (operations.isDeleted(id) || !operations.owns(id, session)) return undefined
  endTurnRetry(room, id, 'limit')
  const isWaiting = !turn.continuation && limitFallbackOf(db) !== 'ask'
  const hold = isWaiting ? accountHoldOf(room, session) : null
  const cutoff = { at: Date.now(), accountId, requeued: false, ...turn, ...(hold && { continueAtReset: hold }) }
  try {
    db.setSessionLimitCutoff(id, cutoff)
    if (hold) records.broadcastSession(id)
  } catch (err) {
    logger.warn('limit cut-off not stored', { sessionId: id, err })
  }
  return cutoff
}
