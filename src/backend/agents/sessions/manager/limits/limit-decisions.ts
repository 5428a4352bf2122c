import { isOver } from '#backend/agents/sessions/chat/stream.ts'
import type { LimitCutoff } from '#backend/storage/tables/session-facts.ts'
import type { LimitOutcome } from '#common/session/record.ts'
import type { SessionState } from '#common/session/state.ts'
import { inboxWakeStatus } from '../delivery/inbox-wake-status.ts'
import type { ManagerContext } from '../manager-context.ts'
import { later } from '../ownership.ts'
import { broadcastSession } from '../stream/broadcast-state.ts'
import { publishSession } from '../stream/handle-state.ts'
import { accountHoldOf, releaseTimeOf } from './account-hold.ts'
import { startAutomaticMove } from './automatic-moves.ts'
import { limitFallbackOf } from './limit-settings.ts'

/** What becomes of a session whose turn was cut off by a usage limit: from `deciding` to one outcome. */

export interface LimitedSession {
  id: string
  adapterId: string
  accountId: string | null
}

type OutcomeKind = Exclude<LimitOutcome['kind'], 'deciding'>
/** An outcome, without what stands in the decision already. */
export type LimitVerdict = { kind: OutcomeKind } & Omit<LimitOutcome, 'kind' | 'limitAt' | 'at' | 'fromAccountId'>

/** A usage limit cut a turn off: what now? */
export function decideAfterLimitCutoff(
  context: ManagerContext,
  session: LimitedSession,
  cutoff: LimitCutoff,
  { continueDeclined }: { continueDeclined: boolean },
): void {
  const { db, logger, memory } = context
  const { id } = session
  const { at: limitAt, accountId: fromAccountId, continuation, continueAtReset, requeued } = cutoff
  memory.limitDecisions.set(id, { kind: 'deciding', limitAt, at: Date.now(), fromAccountId })
  const settle = (verdict: LimitVerdict) => settleLimitDecision(context, id, limitAt, verdict)
  const releaseAt = releaseTimeOf(context, session)
  const note = (policy: string) => logger.info('a usage limit cut a turn off', { sessionId: id, policy })
  // Work that runs into one limit after the other is for the user to look at.
  if (continuation) {
    note('continuation')
    return settle({ kind: 'ask', releaseAt })
  }
  const isOwed = !continueDeclined && (continueAtReset !== undefined || requeued)
  const policy = limitFallbackOf(db)
  note(policy)
  if (policy === 'automatic') startAutomaticMove(context, session, limitAt, isOwed)
  else if (policy === 'wait' && isOwed) settle({ kind: 'waiting', releaseAt: continueAtReset?.releaseAt ?? releaseAt })
  else settle({ kind: 'ask', releaseAt })
}

/** Nothing happens when the decision is about another cut-off by now, or was made already. */
export function settleLimitDecision(
  context: ManagerContext,
  id: string,
  limitAt: number,
  verdict: LimitVerdict | 'cleared',
): void {
  const { db, memory } = context
  const decision = memory.limitDecisions.get(id)
  if (decision?.limitAt !== limitAt || (decision.kind !== 'deciding' && decision.kind !== 'deferred')) return
  if (verdict === 'cleared') return clearLimitDecision(context, id)
  const asks = verdict.kind === 'ask' || verdict.kind === 'failed'
  const decidedBy = asks ? starterThatDecides(context, id) : undefined
  const { fromAccountId } = decision
  const outcome = { ...verdict, limitAt, at: Date.now(), fromAccountId, ...(decidedBy && { decidedBy }) }
  memory.limitDecisions.set(id, outcome)
  if (verdict.kind !== 'deferred') {
    memory.deferredMoves.delete(id)
    db.updateSessionMetadata(id, { limitOutcome: outcome })
    tellHeldState(context, id, verdict)
    if (decidedBy) tellStarter(context, decidedBy, id, 'Nothing continues it by itself', verdict.releaseAt)
  }
  broadcastSession(context, id)
}

export const limitDecisionOf = ({ memory }: ManagerContext, id: string): LimitOutcome | undefined =>
  memory.limitDecisions.get(id)

export function clearLimitDecision({ db, memory }: ManagerContext, id: string): void {
  memory.limitDecisions.delete(id)
  memory.deferredMoves.delete(id)
  memory.heldLimitStates.delete(id)
  if (db.getSessionMetadata(id)?.limitOutcome) db.updateSessionMetadata(id, { limitOutcome: null })
}

/** True when nobody may hear of the state before the decision is made. It is told with the outcome then. */
export function holdsStateChange({ live, memory }: ManagerContext, id: string, state: SessionState): boolean {
  const kind = memory.limitDecisions.get(id)?.kind
  // The session is about to report the limit.
  if (kind === 'deciding' || live.acp.get(id)?.limitStopOpen) {
    memory.heldLimitStates.add(id)
    return true
  }
  const hasFailed = state === 'errored' || live.get(id)?.turnFailure() !== undefined
  return hasFailed && (kind === 'waiting' || kind === 'no-room' || kind === 'deferred')
}

function tellHeldState(context: ManagerContext, id: string, { kind, releaseAt }: LimitVerdict): void {
  const { db, inbox, live, memory } = context
  const entry = live.get(id)
  if (!memory.heldLimitStates.delete(id) || memory.isShuttingDown || !entry) return
  const { state } = entry.session
  const turnFailure = entry.turnFailure()
  if (state !== 'errored' && state !== 'unread' && !turnFailure) return
  const isNews = kind === 'ask' || kind === 'failed'
  if (isNews) {
    memory.unseen.add(id)
    db.setSessionUnseen(id, true)
    publishSession(context, id)
  }
  const landedQuietly = entry.landedQuietly() || !isNews
  later(context, id, () => inbox.stateChanged(id, { state, turnFailure, landedQuietly }))
  const starter = db.getSessionStarter(id)
  if (starter && (kind === 'waiting' || kind === 'no-room')) {
    tellStarter(context, starter.sessionId, id, 'It continues by itself when the limit resets', releaseAt)
  }
}

/** These work for the session that started them. One that took over its work answers to the user. */
const decidingRoles = new Set<string | null | undefined>(['delegate', 'reviewer'])

/** The session that started this one, when it can be asked what to do now. */
function starterThatDecides(context: ManagerContext, id: string): string | undefined {
  const { db, live, memory, operations } = context
  const starter = db.getSessionStarter(id)
  if (memory.isShuttingDown || !starter || !decidingRoles.has(starter.role)) return undefined
  const { sessionId } = starter
  const isLeaving =
    operations.isDeleted(sessionId) || operations.has(sessionId, 'stop') || operations.has(sessionId, 'archive')
  const session = live.get(sessionId)?.session
  const wakeStatus = inboxWakeStatus(context, sessionId)
  const isReachable = wakeStatus === 'idle' || wakeStatus === 'busy'
  const isFit = session && !isOver(session.state) && session.state !== 'errored' && !accountHoldOf(context, session)
  return isFit && isReachable && !isLeaving ? sessionId : undefined
}

function tellStarter(
  context: ManagerContext,
  starterId: string,
  id: string,
  outlook: string,
  releaseAt: number | null | undefined,
): void {
  const { db, inbox, launching, logger } = context
  const row = db.getSessionMetadata(id)
  const adapter = row && launching.getAdapterMap().get(row.adapterId)
  if (!row || !adapter) return
  const reset = releaseAt ? ` The limit resets at ${new Date(releaseAt).toISOString()}.` : ''
  const name = row.customLabel || row.label || adapter.name
  const text = `"${name}" (${adapter.name}) was cut off by a usage limit. ${outlook}.${reset}`
  later(context, starterId, async () => {
    try {
      await inbox.tellSender?.(starterId, id, text)
    } catch (err) {
      logger.warn('a session could not be told of a usage limit', { sessionId: starterId, err })
    }
  })
}
