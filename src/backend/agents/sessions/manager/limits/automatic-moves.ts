import { later } from '../registry/ownership.ts'
import { moveOptionsOf } from './account-check.ts'
import { accountHoldOf, releaseTimeOf } from './account-hold.ts'
import { moveSession } from './account-moves.ts'
import {
  deferredMoveKey,
  forgetDeferredMove,
  isOwedAtReset,
  settleLimitDecision,
  type LimitedSession,
  type LimitVerdict,
} from './limit-decisions.ts'
import type { LimitsRoom } from './limits-room.ts'

/** A move that waits until the agent's work in the background has ended. */
export interface DeferredMove {
  session: object
  limitAt: number
  isRunning: boolean
}

interface WaitingMove {
  sessionId: string
}

/** Decides anew about the moves that still waited when the last back end ended. */
export function resumeDeferredMoves(room: LimitsRoom): void {
  const { db, live, memory } = room
  for (const { id: begunId, details } of db.listCutOffWork<WaitingMove>('deferred-move')) {
    const { sessionId: id } = details
    db.endBegunWork(begunId)
    const cutoff = db.getSessionMetadata(id)?.limitCutoff
    // Without its agent, the session has nothing but its queue, which waits for the reset.
    if (!cutoff || !live.has(id)) continue
    const { at: limitAt, accountId: fromAccountId } = cutoff
    memory.limitDecisions.set(id, { kind: 'deciding', limitAt, at: Date.now(), fromAccountId })
    startAutomaticMove(room, { id }, limitAt)
  }
}

/** Moves a session to another of the user's accounts, which takes over the work that a usage limit has cut off. */
export function startAutomaticMove(room: LimitsRoom, { id }: Pick<LimitedSession, 'id'>, limitAt: number): void {
  later(room, id, () => moveOn(room, id, limitAt))
}

async function moveOn(room: LimitsRoom, id: string, limitAt: number): Promise<void> {
  const { db, live, logger, memory, operations } = room
  const settle = (verdict: LimitVerdict | 'cleared') => settleLimitDecision(room, id, limitAt, verdict)
  const row = db.getSessionMetadata(id)
  const session = live.get(id)?.session
  if (!row || !session) return settle({ kind: 'ask', releaseAt: null })

  const releaseAt = releaseTimeOf(room, row)
  const isOwed = isOwedAtReset(room, id, row.limitCutoff)
  // The limit ended while the move waited, and the work goes on where it is.
  if (isOwed && !accountHoldOf(room, row)) return settle('cleared')
  const others = moveOptionsOf(room, row)
  if (others.length === 0) {
    return settle(isOwed ? { kind: 'waiting', releaseAt, noOtherAccount: true } : { kind: 'ask', releaseAt })
  }
  const target = others.find((account) => !accountHoldOf(room, { ...row, accountId: account.id }))
  // Where nothing continues the work at a reset, somebody has to say how it goes on.
  if (!target) return settle({ kind: isOwed ? 'no-room' : 'ask', releaseAt })
  const toAccountId = target.id
  if (live.acp.get(id)?.hasBackgroundWork()) {
    memory.deferredMoves.set(id, { session, limitAt, isRunning: false })
    db.noteBegunWork('deferred-move', deferredMoveKey(id), { sessionId: id } satisfies WaitingMove)
    return settle({ kind: 'deferred', toAccountId, blockedBy: 'background-work' })
  }

  const stops = operations.watchStops(id)
  try {
    await moveSession(room, id, toAccountId, {
      trigger: 'automatic',
      resumeWork: true,
      holdParkedIsIdle: true,
      fromAccountId: row.accountId,
      stops,
    })
    settle({ kind: 'moved', toAccountId })
  } catch (err) {
    logger.warn('a session could not go over to another account', { sessionId: id, err })
    settle({ kind: 'failed', toAccountId, releaseAt })
  } finally {
    stops.release()
  }
}

/** Tries again to make a move that had to wait. Called after every change of a session's state. */
export function retryDeferredAutomaticMove(room: LimitsRoom, id: string): void {
  const { db, live, logger, memory, operations } = room
  const deferred = memory.deferredMoves.get(id)
  if (!deferred || deferred.isRunning || operations.isShuttingDown) return
  const decision = memory.limitDecisions.get(id)
  if (decision?.kind !== 'deferred') return forgetDeferredMove(room, id)
  const { session, limitAt } = deferred
  if (operations.isDeleted(id) || !operations.owns(id, session)) {
    const releaseAt = releaseTimeOf(room, live.get(id)?.session)
    return settleLimitDecision(room, id, limitAt, { kind: 'failed', toAccountId: decision.toAccountId, releaseAt })
  }
  if (live.acp.get(id)?.hasBackgroundWork()) return
  deferred.isRunning = true
  // The move has a note of its own.
  db.endBegunWork(deferredMoveKey(id))
  logger.info('automatic account move retried after the background work ended', { sessionId: id })
  void moveOn(room, id, limitAt)
}
