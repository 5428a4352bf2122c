import { clearLimitDecision } from './limit-decisions.ts'
import type { LimitsRoom } from './limits-room.ts'
import { forgetResetWait } from './reset-waits.ts'
import { endTurnRetry } from './turn-retries.ts'

/** Drops everything that Orvane would do for the session by itself, because somebody wants it to end. */
export function giveUpFollowUps(room: LimitsRoom, id: string): void {
  room.operations.requestStop(id)
  endTurnRetry(room, id, 'stopped')
  clearLimitDecision(room, id)
  forgetResetWait(room, id)
}
