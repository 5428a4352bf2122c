import type { LimitCutoff } from '#backend/storage/tables/session-facts.ts'
import { hasGoneOnAfter } from '#common/session/activity.ts'
import type { LimitOutcome } from '#common/session/record.ts'
import { isOver, type SessionState } from '#common/session/state.ts'
import { markUnseen } from '../registry/mark-unseen.ts'
import { later } from '../registry/ownership.ts'
import { accountHoldOf } from './account-hold.ts'
import type { LimitsRoom } from './limits-room.ts'

/** A session whose turn a usage limit has cut off. What becomes of it goes from `deciding` to one outcome. */

export interface LimitedSession {
  id: string
  adapterId: string
  accountId: string | null
}

type OutcomeKind = Exclude<LimitOutcome['kind'], 'deciding'>
/** An outcome, without the facts that are in the decision already. */
export type LimitVerdict = { kind: OutcomeKind } & Omit<LimitOutcome, 'kind' | 'limitAt' | 'at' | 'fromAccountId'>

/**
 * Stores what becomes of the session. Does nothing when the decision is about another cut-off by now, or was made
 * already.
 */
export function settleLimitDecision(
  room: LimitsRoom,
  id: string,
  limitAt: number,
  verdict: LimitVerdict | 'cleared',
): void {
  const { db, memory, records } = room
  const decision = memory.limitDecisions.get(id)
  if (decision?.limitAt !== limitAt || (decision.kind !== 'deciding' && decision.kind !== 'deferred')) return
  if (verdict === 'cleared') {
    clearLimitDecision(room, id)
    return records.broadcastSession(id)
  }
  const asks = verdict.kind === 'ask' || verdict.kind === 'failed'
  const decidedBy = asks ? starterThatDecides(room, id) : undefined
  const { fromAccountId } = decision
  const outcome = { ...verdict, limitAt, at: Date.now(), fromAccountId, ...(decidedBy && { decidedBy }) }
  memory.limitDecisions.set(id, outcome)
  if (verdict.kind !== 'deferred') {
    forgetDeferredMove(room, id)
    db.updateSessionMetadata(id, { limitOutcome: outcome })
    flushHeldLimitStateChange(room, id, verdict)
    if (decidedBy) reportLimitToStarter(room, decidedBy, id, verdict.releaseAt)
  }
  records.broadcastSession(id)
}

export const limitDecisionOf = ({ memory }: LimitsRoom, id: string): LimitOutcome | undefined =>
  memory.limitDecisions.get(id)

/** Whether the work that a limit cut off goes on by itself at the reset. */
export function isOwedAtReset({ memory }: LimitsRoom, id: string, cutoff: LimitCutoff | undefined): boolean {
  if (!cutoff || memory.declinedLimits.get(id) === cutoff.at) return false
  return cutoff.continueAtReset !== undefined || cutoff.requeued
}

/** The key under which the next back end finds a move that still waits. */
export const deferredMoveKey = (id: string) => `deferred-move ${id}`

export function forgetDeferredMove({ db, memory, operations }: LimitsRoom, id: string): void {
  if (memory.deferredMoves.delete(id) && !operations.isShuttingDown) db.endBegunWork(deferredMoveKey(id))
}

export function clearLimitDecision(room: LimitsRoom, id: string): void {
  const { db, memory } = room
  memory.limitDecisions.delete(id)
  forgetDeferredMove(room, id)
  memory.declinedLimits.delete(id)
  memory.heldLimitStates.delete(id)
  if (db.getSessionMetadata(id)?.limitOutcome) db.updateSessionMetadata(id, { limitOutcome: null })
}

/** Whether a state is held back until the decision is made. It is then reported with the outcome. */
export function holdsStateChange({ live, memory }: LimitsRoom, id: string, state: SessionState): boolean {
  const decision = memory.limitDecisions.get(id)
  const kind = decision?.kind
  // The session is about to report the limit.
  if (kind === 'deciding' || live.acp.get(id)?.limitStopOpen) {
    memory.heldLimitStates.add(id)
    return true
  }
  const entry = live.get(id)
  const hasFailed = state === 'errored' || entry?.turnFailure() !== undefined
  if (!hasFailed || (kind !== 'waiting' && kind !== 'no-room' && kind !== 'deferred')) return false
  // What goes wrong after the reset is another matter.
  return !entry || !hasGoneOnAfter(decision!, entry.toCore())
}

function flushHeldLimitStateChange(room: LimitsRoom, id: string, { kind, releaseAt }: LimitVerdict): void {
  const { db, inbox, live, memory, operations, stream } = room
  const entry = live.get(id)
  if (!memory.heldLimitStates.delete(id) || operations.isShuttingDown || !entry) return
  const { state } = entry.session
  const turnFailure = entry.turnFailure()
  if (state !== 'errored' && state !== 'unread' && !turnFailure) return
  const isNews = kind === 'ask' || kind === 'failed'
  if (isNews) {
    markUnseen(room, id)
    stream.publishSession(id)
  }
  const landedQuietly = entry.landedQuietly() || !isNews
  later(room, id, () => inbox.stateChanged(id, { state, turnFailure, landedQuietly }))
  const starter = db.getSessionStarter(id)
  if (starter && (kind === 'waiting' || kind === 'no-room')) {
    reportLimitToStarter(room, starter.sessionId, id, releaseAt)
  }
}

/**
 * The roles of sessions that work for their starter, which decides for them. A session that took over its starter’s
 * work answers to the user.
 */
const decidingRoles = new Set<string | null | undefined>(['delegate', 'reviewer'])

/** The session that started this one, when it can be asked what to do now. */
function starterThatDecides(room: LimitsRoom, id: string): string | undefined {
  const { db, delivery, live, operations } = room
  const starter = db.getSessionStarter(id)
  if (operations.isShuttingDown || !starter || !decidingRoles.has(starter.role)) return undefined
  const { sessionId } = starter
  if (room.inbox.starterToTell(id) !== sessionId) return undefined
  const isLeaving =
    operations.isDeleted(sessionId) || operations.has(sessionId, 'stop') || operations.has(sessionId, 'archive')
  const session = live.get(sessionId)?.session
  const wakeStatus = delivery.inboxWakeStatus(sessionId)
  const isReachable = wakeStatus === 'idle' || wakeStatus === 'busy'
  const isFit = session && !isOver(session.state) && session.state !== 'errored' && !accountHoldOf(room, session)
  return isFit && isReachable && !isLeaving ? sessionId : undefined
}

function reportLimitToStarter(
  room: LimitsRoom,
  starterId: string,
  id: string,
  releaseAt: number | null | undefined,
): void {
  const { db, inbox, launching, logger } = room
  const row = db.getSessionMetadata(id)
  const adapter = row && launching.getAdapterMap().get(row.adapterId)
  if (!row || !adapter) return
  const outlook = isOwedAtReset(room, id, row.limitCutoff)
    ? 'It continues by itself when the limit resets'
    : 'Nothing continues it by itself'
  const reset = releaseAt ? ` The limit resets at ${new Date(releaseAt).toISOString()}.` : ''
  const name = row.customLabel || row.label || adapter.name
  const text = `"${name}" (${adapter.name}) was cut off by a usage limit. ${outlook}.${reset}`
  later(room, starterId, async () => {
    try {
      await inbox.tellSender(starterId, id, text)
    } catch (err) {
      logger.warn('a session could not be told of a usage limit', { sessionId: starterId, err })
    }
  })
}
