/*
 * Hands a prompt to a live chat and, once the chat reports how the delivery went, records which
 * shared context items and task resources the agent was given. The caller gets the chat's own
 * result at once, while the record follows in the background from the delivery promise in that
 * result.
 */
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { SentPrompt } from '#backend/agents/sessions/chat/queue/prompt-dispatch.ts'
import type { EarlyDelivery } from '#backend/agents/sessions/chat/queue/queued-prompt.ts'
import { recordContextDelivery } from '#backend/agents/sessions/context/context-delivery.ts'
import type { ManagerContext } from '../manager-context.ts'
import { promptContextOf } from './prompt-context.ts'
import type { SendOptions } from './send-prompt.ts'

export interface HandOverOptions extends SendOptions {
  attachments?: PromptAttachment[]
  promptId?: string
}

/** Puts a prompt into the queue of a live chat, with all that its agent is to be told beside it. */
export function handToChat(
  context: ManagerContext,
  session: AcpAgentSession,
  prompt: string,
  options: HandOverOptions = {},
): SentPrompt {
  const { attachments, promptId, origin, inboxOnly, afterTurn, limitContinue, limitResent, limitResends, turnRetry } =
    options
  // An absent or empty promptId leaves the key out altogether, and inboxOnly travels on as
  // inboxWake, which is set only when true.
  const sent = session.sendPrompt(prompt, {
    ...promptContextOf(context, session.id),
    ...(promptId && { promptId }),
    attachments,
    origin,
    afterTurn,
    limitContinue,
    limitResent,
    limitResends,
    turnRetry,
    ...(inboxOnly && { inboxWake: true }),
  })
  // Not awaited, so a slow delivery doesn't hold up the caller. The function catches its own
  // errors, so no rejection is left unhandled.
  void noteDelivery(context, session, sent.delivery)
  return sent
}

/** Remembers what the agent knows from here on. */
async function noteDelivery(
  { db, events, logger, taskContext }: ManagerContext,
  { id, taskId }: AcpAgentSession,
  delivery: Promise<EarlyDelivery>,
): Promise<void> {
  // A prompt that was not dispatched told the agent nothing, so nothing is recorded. A rejected
  // delivery and a failed write both end in the warning below.
  try {
    const delivered = await delivery
    if (!delivered.dispatched) return
    const { sharedContextItems: sharedContext, taskResources } = delivered
    await recordContextDelivery({ database: db, taskContext, events, logger }, id, taskId, {
      sharedContext,
      taskResources,
    })
  } catch (err) {
    logger.warn('could not record what a session was told', { sessionId: id, err })
  }
}
