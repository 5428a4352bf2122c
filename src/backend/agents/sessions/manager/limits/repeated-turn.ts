import { joinBySender, type AuthoredPrompt } from '#backend/agents/sessions/messages/prompt-origins.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/** Sent to an agent that was at work when its turn failed. */
export const turnRetryPrompt = 'The last request failed for a reason that has passed. Continue where you stopped.'

const agentWork: ReadonlySet<string> = new Set([
  'agent_message_chunk',
  'agent_thought_chunk',
  'tool_call',
  'tool_call_update',
])

/** Turns that no words of the user began. */
const ownTurns: ReadonlySet<string | undefined> = new Set(['inbox_wake', 'limit_continue'])

/**
 * What takes a failed turn up again. Where the agent had not begun to work, that is all that it was told, once more: not
 * every agent keeps a prompt to which its model gave no answer.
 */
export function repeatedTurn(log: readonly { update: SessionUpdate }[]): AuthoredPrompt[] {
  const told: AuthoredPrompt[] = []
  for (const { update } of log.toReversed()) {
    if (update.type === 'user_prompt') {
      told.unshift(update)
      if (!update.steered) break
    }
    const isWork = update.type === 'session_update' && agentWork.has(update.update.sessionUpdate)
    if (isWork || (update.type === 'status' && ownTurns.has(update.notice?.kind))) break
  }
  if (told.length > 0) return joinBySender(told)
  return [{ text: turnRetryPrompt, origin: { kind: 'orvane', reason: 'turn_retry' } }]
}
