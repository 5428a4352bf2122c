import type { PromptAttachment } from '#common/session/attachments.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { handToChat } from '../delivery/hand-to-chat.ts'
import type { SendOptions } from '../delivery/send-prompt.ts'
import type { ManagerContext } from '../manager-context.ts'
import { watchSession } from '../stream/watch-session.ts'

/** A prompt that a session is started for. */
export interface FirstPrompt {
  prompt: string
  attachments?: PromptAttachment[]
  promptId?: string
  options?: SendOptions
}

export type FirstPromptFate = 'delivered' | 'retained' | 'dropped'

/** Queues the prompt before the agent runs, so that nothing can come in front of it or lose it. */
export async function handFirstPrompt(
  context: ManagerContext,
  session: AcpAgentSession,
  { prompt, attachments, promptId, options }: FirstPrompt,
): Promise<FirstPromptFate> {
  const sent = handToChat(context, session, prompt, { ...options, attachments, promptId })
  const waiting = () => session.pendingPrompts.find((entry) => entry.promptId === sent.promptId)
  // It may wait for hours, for a usage limit or for the user, and nobody waits that long for a start.
  using isHeld = watchSession(context, session, () => {
    const entry = waiting()
    return entry?.status === 'held' || entry?.quotaHold !== undefined
  })
  const delivery = await Promise.race([sent.delivery, isHeld.met])
  if (delivery?.dispatched) return 'delivered'
  return waiting() ? 'retained' : 'dropped'
}
