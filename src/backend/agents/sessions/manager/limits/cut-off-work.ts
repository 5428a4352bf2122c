import { limitContinuePrompt } from '#backend/agents/sessions/chat/turn/usage-limits.ts'
import type { LimitCutoff } from '#backend/storage/tables/session-facts.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import { sendPrompt } from '../delivery/send-prompt.ts'
import type { ManagerContext } from '../manager-context.ts'

const origin: SessionOrigin = { kind: 'orvane', reason: 'limit_continue' }

/** Lets a chat go on with what a usage limit cut off. False when that waits in its queue already. */
export async function pickUpCutOffWork(context: ManagerContext, id: string, cutoff: LimitCutoff): Promise<boolean> {
  const { producedOutput, requeued, continuation, resent, promptText, attachments = [], limitResends = 0 } = cutoff
  if (requeued) return false
  const hasNothingToResend = (continuation && !resent) || (promptText === '' && attachments.length === 0)
  if (producedOutput || hasNothingToResend) {
    await sendPrompt(context, id, limitContinuePrompt, [], undefined, {
      acknowledge: true,
      limitContinue: true,
      origin,
    })
  } else {
    await sendPrompt(context, id, promptText, attachments, undefined, {
      acknowledge: true,
      limitResent: true,
      limitResends: limitResends + 1,
      origin: cutoff.origin,
    })
  }
  return true
}

/** `staged`: it is typed once the program takes input. `resetWait`: the limit has reset, and the session waited for it. */
export async function handContinuationToTerminal(
  context: ManagerContext,
  id: string,
  { resetWait = false } = {},
): Promise<'delivered' | 'staged' | 'failed'> {
  const { live, logger, terminals } = context
  try {
    await sendPrompt(context, id, limitContinuePrompt, [], undefined, {
      unattended: true,
      acknowledge: true,
      limitContinue: true,
      origin,
      resetWait,
    })
  } catch (err) {
    logger.warn('the limit continuation was not handed to the terminal', { sessionId: id, err })
    return 'failed'
  }
  const terminal = live.terminal.get(id)
  return !terminal || terminals.stagesUnattendedPrompt(terminal) ? 'staged' : 'delivered'
}
