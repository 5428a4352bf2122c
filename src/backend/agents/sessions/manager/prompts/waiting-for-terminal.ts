import type { TransferredPrompt } from '#backend/agents/sessions/chat/queue/queued-prompt.ts'
import { heldPromptsOf } from '#backend/agents/sessions/chat/queue/restored-queue.ts'
import { sameOrigin } from '#backend/agents/sessions/messages/prompt-origins.ts'
import type { OutgoingPrompt } from './outgoing-prompt.ts'
import type { PromptsRoom } from './prompts-room.ts'
import { restoreQueuedPrompts } from './queued-prompts.ts'

export interface TerminalStart {
  firstPrompt?: OutgoingPrompt
  /** What leaves the chat's queue once the program runs. */
  queuedIds: string[]
}

/**
 * The agent's own program has no queue like that of a chat: what still waits for the session from when it was one goes
 * with the program's start. The person's own prompts go first; what could not be sent stays for them to decide.
 */
export function withWaitingPrompts(room: PromptsRoom, id: string, firstPrompt?: OutgoingPrompt): TerminalStart {
  const { hasRows, prompts } = restoreQueuedPrompts(room, id)
  if (!hasRows || firstPrompt?.inboxOnly || firstPrompt?.limitContinue) return { firstPrompt, queuedIds: [] }
  const held = heldPromptsOf(room.db.getSessionUpdates(id))
  // The system's own prompts are about turns of the chat, and mean nothing in a terminal.
  const isOwn = ({ limitContinue, turnRetry }: TransferredPrompt) => Boolean(limitContinue ?? turnRetry)
  const dropped = prompts.filter(isOwn)
  const waiting = prompts.filter(
    (prompt) => !held.has(prompt.promptId) && !isOwn(prompt) && prompt.origin?.kind !== 'subagent',
  )
  const { origin } = firstPrompt ?? waiting.find((prompt) => !prompt.origin) ?? waiting[0] ?? {}
  const queued = waiting.filter((prompt) => sameOrigin(prompt.origin, origin))
  const queuedIds = [...queued, ...dropped].map(({ promptId }) => promptId)
  const [first] = queued
  if (!first) return { firstPrompt, queuedIds }
  const all = [...queued, ...(firstPrompt ? [firstPrompt] : [])]
  return {
    firstPrompt: {
      origin,
      promptId: first.promptId,
      ...firstPrompt,
      text: all
        .map(({ text }) => text)
        .filter(Boolean)
        .join('\n\n'),
      attachments: all.flatMap(({ attachments = [] }) => attachments),
    },
    queuedIds,
  }
}
