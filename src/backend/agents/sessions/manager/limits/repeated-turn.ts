import { joinBySender, type AuthoredPrompt } from '#backend/agents/sessions/messages/prompt-origins.ts'
import { closesTurn } from '#backend/agents/sessions/chat/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/** The prompt that repeats a turn whose agent was already at work when it failed. */
export const turnRetryPrompt = 'The last request failed for a reason that has passed. Continue where you stopped.'

const agentWork: ReadonlySet<string> = new Set([
  'agent_message_chunk',
  'agent_thought_chunk',
  'tool_call',
  'tool_call_update',
])

/** Kinds of prompts that the user has not written. */
const ownTurns: ReadonlySet<string | undefined> = new Set(['inbox_wake', 'limit_continue'])

/**
 * The prompts that take a failed turn up again. Where the agent had not begun to work, these are all that it was told:
 * not every agent keeps a prompt to which its model gave no answer. The same holds for turns before it that failed
 * while its prompt waited.
 */
export function repeatedTurn(log: readonly { update: SessionUpdate }[]): AuthoredPrompt[] {
  const told: AuthoredPrompt[] = []
  let firstId: string | undefined
  for (const [place, { update }] of [...log.entries()].toReversed()) {
    if (firstId !== undefined && closesTurn(update)) {
      if (update.type !== 'error' || !log.slice(0, place).some((entry) => isQueued(entry.update, firstId))) break
      firstId = undefined
    }
    if (update.type === 'user_prompt') {
      told.unshift(update)
      if (!update.steered) firstId = update.promptId ?? ''
    }
    const isWork = update.type === 'session_update' && agentWork.has(update.update.sessionUpdate)
    if (isWork || (update.type === 'status' && ownTurns.has(update.notice?.kind))) break
  }
  if (told.length > 0) return joinBySender(told)
  return [{ text: turnRetryPrompt, origin: { kind: 'orvane', reason: 'turn_retry' } }]
}

const isQueued = (update: SessionUpdate, promptId: string | undefined) =>
  update.type === 'prompt_queued' && update.promptId === promptId
