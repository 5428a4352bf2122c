import type { OutgoingPrompt } from '../prompts/outgoing-prompt.ts'
import { accountHoldOf } from './account-hold.ts'
import { clearLimitDecision } from './limit-decisions.ts'
import type { LimitsRoom } from './limits-room.ts'
import { endTurnRetry } from './turn-retries.ts'

/** Drops what waited to get the session going again, because it has taken a prompt. */
export function noteAcceptedSend(
  room: LimitsRoom,
  id: string,
  { limitContinue, limitResent, inboxOnly, turnRetry }: OutgoingPrompt,
): void {
  const { db, live, records, turnRetryStore } = room
  if (limitContinue || limitResent) endTurnRetry(room, id, 'limit')
  else if (!turnRetry && !inboxOnly) endTurnRetry(room, id, 'message')
  if (turnRetryStore.clearEnded(id)) records.broadcastSession(id)
  if (turnRetry) turnRetryStore.clearPending(id)
  if (limitContinue || inboxOnly || turnRetry) return
  const row = db.getSessionMetadata(id)
  if (row?.limitCutoff) db.setSessionLimitCutoff(id, null)
  if (limitResent) return
  clearLimitDecision(room, id)
  const chat = live.acp.get(id)
  // Whoever writes now says how it is to go on after the limit.
  if (chat && accountHoldOf(room, chat)) chat.cancelLimitContinuation()
}
