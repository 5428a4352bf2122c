import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { handToChat } from './hand-to-chat.ts'
import type { OutgoingPrompt } from './outgoing-prompt.ts'
import type { PromptsRoom } from './prompts-room.ts'

export type FirstPromptFate = 'delivered' | 'retained' | 'dropped'

/** Queues the prompt before the agent runs, so that nothing can come in front of it or lose it. */
export async function handFirstPrompt(
  room: PromptsRoom,
  session: AcpAgentSession,
  prompt: OutgoingPrompt,
): Promise<FirstPromptFate> {
  const sent = handToChat(room, session, prompt)
  const waiting = () => session.pendingPrompts.find((entry) => entry.promptId === sent.promptId)
  // The prompt may wait for hours, for another turn, a usage limit or the user, and nobody waits that long for a start.
  using staysBehind = room.stream.watchSession(session, () => {
    const entry = waiting()
    return entry !== undefined && Boolean(session.inFlightPrompt ?? session.heldGate ?? entry.quotaHold)
  })
  const delivery = await Promise.race([sent.delivery, staysBehind.met])
  if (delivery?.dispatched) return 'delivered'
  return waiting() ? 'retained' : 'dropped'
}
