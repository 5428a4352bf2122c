import type { ManagerContext } from '../manager-context.ts'
import { clearLimitDecision } from '../limits/limit-decisions.ts'
import { accountHoldOf } from '../limits/account-hold.ts'
import { endTurnRetry } from '../limits/turn-retries.ts'
import { broadcastSession } from '../stream/broadcast-state.ts'

/** Why a prompt was sent; absent marks are false, and without any the prompt is somebody's own. */
export interface SendPurpose {
  limitContinue?: boolean
  limitResent?: boolean
  inboxOnly?: boolean
  turnRetry?: unknown
}

/** A session has taken a prompt: what waited to get it going again is done with. */
export function noteAcceptedSend(
  context: ManagerContext,
  id: string,
  { limitContinue, limitResent, inboxOnly, turnRetry }: SendPurpose = {},
): void {
  const { db, live, turnRetryStore } = context
  if (limitContinue || limitResent) endTurnRetry(context, id, 'limit')
  else if (!turnRetry && !inboxOnly) endTurnRetry(context, id, 'message')
  if (turnRetryStore.clearEnded(id)) broadcastSession(context, id)
  if (turnRetry) turnRetryStore.clearPending(id)
  if (limitContinue || inboxOnly || turnRetry) return
  const row = db.getSessionMetadata(id)
  if (row?.limitCutoff) db.setSessionLimitCutoff(id, null)
  if (limitResent) return
  clearLimitDecision(context, id)
  const chat = live.acp.get(id)
  // Whoever writes now says how it is to go on after the limit.
  if (chat && accountHoldOf(context, chat)) chat.cancelLimitContinuation()
}
