import { limitContinuePrompt } from '#backend/agents/sessions/chat/turn/usage-limits.ts'
import type { LimitCutoff } from '#backend/storage/tables/session-facts.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { OutgoingPrompt } from '../prompts/outgoing-prompt.ts'
import type { LimitsRoom } from './limits-room.ts'

const origin: SessionOrigin = { kind: 'orvane', reason: 'limit_continue' }

/**
 * The prompt that lets a chat go on with what a usage limit has cut off. Undefined when that waits in its queue
 * already.
 */
export function cutOffPromptOf(cutoff: LimitCutoff): OutgoingPrompt | undefined {
  const { producedOutput, requeued, continuation, resent, promptText, attachments = [], limitResends = 0 } = cutoff
  if (requeued) return undefined
  const hasNothingToResend = (continuation && !resent) || (promptText === '' && attachments.length === 0)
  return producedOutput || hasNothingToResend
    ? { text: limitContinuePrompt, acknowledge: true, limitContinue: true, origin }
    : {
        text: promptText,
        attachments,
        acknowledge: true,
        limitResent: true,
        limitResends: limitResends + 1,
        origin: cutoff.origin,
      }
}

/**
 * Hands the continuation to an agent in a terminal. `staged`: it is typed once the program takes input. `resetWait`:
 * the limit has reset, and the session waited for that.
 */
export async function handContinuationToTerminal(
  { delivery, live, logger, terminals }: LimitsRoom,
  id: string,
  { resetWait = false } = {},
): Promise<'delivered' | 'staged' | 'failed'> {
  try {
    await delivery.sendPrompt(id, {
      text: limitContinuePrompt,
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
