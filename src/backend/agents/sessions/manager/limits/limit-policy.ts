import type { LimitCutoff } from '#backend/storage/tables/session-facts.ts'
import { releaseTimeOf } from './account-hold.ts'
import { startAutomaticMove } from './automatic-moves.ts'
import { settleLimitDecision, isOwedAtReset, type LimitedSession, type LimitVerdict } from './limit-decisions.ts'
import { limitFallbackOf } from './limit-settings.ts'
import type { LimitsRoom } from './limits-room.ts'

/** Whether a chat queues its own continuation when a usage limit cuts its turn off. */
export const continuesAfterLimit = ({ db }: LimitsRoom): boolean => limitFallbackOf(db) !== 'ask'

/** Decides what to do after a usage limit has cut a turn off. */
export function decideAfterLimitCutoff(
  room: LimitsRoom,
  session: LimitedSession,
  cutoff: LimitCutoff,
  { continueDeclined }: { continueDeclined: boolean },
): void {
  const { db, logger, memory } = room
  const { id } = session
  const { at: limitAt, accountId: fromAccountId, continuation, continueAtReset } = cutoff
  memory.limitDecisions.set(id, { kind: 'deciding', limitAt, at: Date.now(), fromAccountId })
  const settle = (verdict: LimitVerdict) => settleLimitDecision(room, id, limitAt, verdict)
  const releaseAt = releaseTimeOf(room, session)
  const note = (policy: string) => logger.info('a usage limit cut a turn off', { sessionId: id, policy })
  // Work that runs into one limit after the other is for the user to look at.
  if (continuation) {
    note('continuation')
    return settle({ kind: 'ask', releaseAt })
  }
  if (continueDeclined) memory.declinedLimits.set(id, limitAt)
  const policy = limitFallbackOf(db)
  note(policy)
  if (policy === 'automatic') startAutomaticMove(room, session, limitAt)
  else if (policy === 'wait' && isOwedAtReset(room, id, cutoff))
    settle({ kind: 'waiting', releaseAt: continueAtReset?.releaseAt ?? releaseAt })
  else settle({ kind: 'ask', releaseAt })
}
