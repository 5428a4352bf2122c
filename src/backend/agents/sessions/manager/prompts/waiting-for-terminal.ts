import type { TransferredPrompt } from '#backend/agents/sessions/chat/queue/queued-prompt.ts'
import { heldPromptsOf } from '#backend/agents/sessions/chat/queue/restored-queue.ts'
import { sameOrigin } from '#backend/agents/sessions/messages/prompt-origins.ts'
import type { OutgoingPrompt } from './outgoing-prompt.ts'
import type { PromptsRoom } from './prompts-room.ts'
import { dropQueuedPrompts, restoreQueuedPrompts } from './queued-prompts.ts'

export interface TerminalStart {
  firstPrompt?: OutgoingPrompt
  /** To be called once the program runs: until then, the chat keeps its queue. */
  leaveQueue: () => void
}

/**
 * The agent's own program has no queue like that of a chat: what still waits for the session from when it was one goes
 * with the program's start. The person's own prompts go first; what could not be sent stays for them to decide, among
 * the prompts that didn't reach the terminal.
 */
export function withWaitingPrompts(room: PromptsRoom, id: string, firstPrompt?: OutgoingPrompt): TerminalStart {
  const { hasRows, prompts } = restoreQueuedPrompts(room, id)
  if (!hasRows) return { firstPrompt, leaveQueue: () => {} }
  const notSent = heldPromptsOf(room.db.getSessionUpdates(id))
  // Sub-agents end with the agent that has started them.
  const isForSubagent = ({ origin }: TransferredPrompt) => origin?.kind === 'subagent'
  const forAgent = prompts.filter((prompt) => !isForSubagent(prompt))
  const held = forAgent.filter(({ promptId }) => notSent.has(promptId))
  const start = joinWaiting(
    forAgent.filter((prompt) => !held.includes(prompt)),
    firstPrompt,
  )
  return {
    firstPrompt: start.firstPrompt,
    leaveQueue() {
      const leave = (reason: string, promptIds: string[]) => dropQueuedPrompts(room, id, reason, promptIds)
      leave('delivered', start.queuedIds)
      leave('subagent-gone', idsOf(prompts.filter(isForSubagent)))
      leave('removed', idsOf(held.filter((prompt) => keepForPerson(room, id, prompt))))
    },
  }
}

/** False when it can't be stored there, and has to stay in the queue. */
function keepForPerson(
  { logger, submissions }: PromptsRoom,
  id: string,
  { promptId, text, attachments }: TransferredPrompt,
): boolean {
  try {
    submissions.save(id, { attemptId: promptId, text, attachments, outcome: 'rejected' })
    return true
  } catch (err) {
    logger.warn('an unsent prompt stays in the queue of the chat', { sessionId: id, promptId, err })
    return false
  }
}

function joinWaiting(
  prompts: readonly TransferredPrompt[],
  firstPrompt: OutgoingPrompt | undefined,
): { firstPrompt?: OutgoingPrompt; queuedIds: string[] } {
  if (firstPrompt?.inboxOnly || firstPrompt?.limitContinue) return { firstPrompt, queuedIds: [] }
  // The system's own prompts are about turns of the chat, and mean nothing in a terminal.
  const isOwn = ({ limitContinue, turnRetry }: TransferredPrompt) => Boolean(limitContinue ?? turnRetry)
  const waiting = prompts.filter((prompt) => !isOwn(prompt))
  const { origin } = firstPrompt ?? waiting.find((prompt) => !prompt.origin) ?? waiting[0] ?? {}
  const queued = waiting.filter((prompt) => sameOrigin(prompt.origin, origin))
  const queuedIds = idsOf([...queued, ...prompts.filter(isOwn)])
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

const idsOf = (prompts: readonly TransferredPrompt[]) => prompts.map(({ promptId }) => promptId)
