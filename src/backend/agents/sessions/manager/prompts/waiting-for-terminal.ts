import type { TransferredPrompt } from '#backend/agents/sessions/chat/queue/queued-prompt.ts'
import { heldPromptsOf } from '#backend/agents/sessions/chat/queue/restored-queue.ts'
import { presentAttachments } from '#backend/storage/attachments/attachment-records.ts'
import { sameOrigin } from '#backend/agents/sessions/messages/prompt-origins.ts'
import { returnSubagentMessage } from './held-prompts.ts'
import type { OutgoingPrompt } from './outgoing-prompt.ts'
import type { PromptsRoom } from './prompts-room.ts'
import { dropQueuedPrompts, restoreQueuedPrompts } from './queued-prompts.ts'

export interface TerminalStart {
  firstPrompt?: OutgoingPrompt
  /** Takes these prompts out of the chat's queue. Call it once the program runs, and not before. */
  leaveQueue: () => void
}

/**
 * Adds the prompts that waited for a chat to the first prompt of its terminal, because the agent's own program has no
 * such queue. The person's own prompts go along, and messages of other sessions go into the agent's inbox. The rest
 * stays for the person to decide, among the prompts that didn't reach the terminal.
 */
export function withWaitingPrompts(room: PromptsRoom, id: string, firstPrompt?: OutgoingPrompt): TerminalStart {
  const { hasRows, prompts: queued } = restoreQueuedPrompts(room, id)
  // In a terminal, nothing can be sent together with a file that is gone.
  const prompts = queued.map((prompt) =>
    prompt.attachments ? { ...prompt, attachments: presentAttachments(prompt.attachments) } : prompt,
  )
  if (!hasRows) return { firstPrompt, leaveQueue: () => {} }
  const notSent = heldPromptsOf(room.db.getSessionUpdates(id))
  // Sub-agents end with the agent that has started them.
  const isForSubagent = ({ origin }: TransferredPrompt) => origin?.kind === 'subagent'
  const forAgent = prompts.filter((prompt) => !isForSubagent(prompt))
  const waiting = forAgent.filter(({ promptId }) => !notSent.has(promptId))
  const start = joinWaiting(waiting, firstPrompt)
  const left = forAgent.filter(({ promptId }) => !start.queuedIds.includes(promptId))
  return {
    firstPrompt: start.firstPrompt,
    leaveQueue() {
      const leave = (reason: string, promptIds: string[]) => dropQueuedPrompts(room, id, reason, promptIds)
      leave('delivered', start.queuedIds)
      const forSubagents = prompts.filter(isForSubagent)
      for (const { origin, text } of forSubagents) {
        if (origin?.kind === 'subagent' && origin.action === 'message') returnSubagentMessage(room, id, text)
      }
      leave('subagent-gone', idsOf(forSubagents))
      for (const prompt of left) if (!putIntoInbox(room, id, prompt)) keepForPerson(room, id, prompt)
    },
  }
}

/** Keeps a prompt for the person to decide. What can't be stored there stays in the queue. */
function keepForPerson(room: PromptsRoom, id: string, { promptId, text, attachments }: TransferredPrompt): void {
  try {
    room.submissions.save(id, { attemptId: promptId, text, attachments, outcome: 'rejected' })
    dropQueuedPrompts(room, id, 'removed', [promptId])
  } catch (err) {
    room.logger.warn('an unsent prompt stays in the queue of the chat', { sessionId: id, promptId, err })
  }
}

/**
 * Puts the message of another session into the inbox, since it can't go together with the person's words. False when
 * the agent reads none.
 */
function putIntoInbox(
  room: PromptsRoom,
  id: string,
  { promptId, origin, text, attachments }: TransferredPrompt,
): boolean {
  const { db, inbox, launching, logger } = room
  const adapter = launching.getAdapterMap().get(db.getSessionMetadata(id)?.adapterId ?? '')
  const readsInbox = adapter !== undefined && inbox.readsInbox(adapter, 'terminal')
  if (origin?.kind !== 'session' || attachments?.length || !readsInbox) return false
  inbox.tellSender(id, origin.sessionId, text).then(
    () => dropQueuedPrompts(room, id, 'delivered', [promptId]),
    (err: unknown) => logger.warn('a message stays in the queue of the chat', { sessionId: id, promptId, err }),
  )
  return true
}

function joinWaiting(
  prompts: readonly TransferredPrompt[],
  firstPrompt: OutgoingPrompt | undefined,
): { firstPrompt?: OutgoingPrompt; queuedIds: string[] } {
  // The system's own prompts are about turns of the chat, and mean nothing in a terminal.
  const isOwn = ({ limitContinue, turnRetry }: TransferredPrompt) => Boolean(limitContinue ?? turnRetry)
  if (firstPrompt?.inboxOnly || firstPrompt?.limitContinue) {
    return { firstPrompt, queuedIds: idsOf(prompts.filter(isOwn)) }
  }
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
