import { sameOrigin } from '#backend/agents/sessions/messages/prompt-origins.ts'
import { dropEntry } from './prompt-queue.ts'
import type { MergedPromptBatch, QueuedPromptEntry } from './queued-prompt.ts'
import type { ChatSession } from '../state.ts'

/** Finds the prompts that go to the agent together with this one: those behind it that belong to the same sender. */
export function mergeParkedQueue(
  session: ChatSession,
  head: QueuedPromptEntry,
  { skipAfterTurn }: { skipAfterTurn: boolean },
): MergedPromptBatch {
  const candidates = session.pendingPrompts.filter(
    (entry) =>
      entry !== head &&
      entry.status === 'pending' &&
      !entry.awaitingOwnQuotaCheck &&
      !(skipAfterTurn && entry.afterTurn),
  )
  const end = candidates.findIndex((entry) => standsAlone(session, entry) || !sameOrigin(entry.origin, head.origin))
  const absorbed = standsAlone(session, head) ? [] : candidates.slice(0, end === -1 ? undefined : end)
  return joinPrompts(head, absorbed)
}

export function joinPrompts(head: QueuedPromptEntry, absorbed: QueuedPromptEntry[]): MergedPromptBatch {
  const all = [head, ...absorbed]
  const attachments = all.flatMap((entry) => entry.attachments ?? [])
  return {
    head,
    absorbed,
    text: all
      .map(({ text }) => text)
      .filter(Boolean)
      .join('\n\n'),
    ...(attachments.length > 0 && { attachments }),
  }
}

function standsAlone(session: ChatSession, { text, relay, limitContinue, turnRetry }: QueuedPromptEntry): boolean {
  return Boolean(relay || limitContinue || turnRetry) || isCommandPrompt(session, text)
}

/** Whether the text is one of the agent's own commands, which it takes only at the very start of a prompt. */
export function isCommandPrompt({ availableCommands, commandsReported }: ChatSession, text: string): boolean {
  const name = /^\/(\S+)/.exec(text)?.[1]
  if (name === undefined) return false
  // Agents tell their commands a moment after they are ready, and the first prompt doesn't wait for that.
  const isUntold = availableCommands.length === 0 && !commandsReported.isOpen
  return isUntold ? /^[\w:.-]+$/.test(name) : availableCommands.some((command) => command.name === name)
}

/** Makes one prompt of a batch: the others leave the queue, and are the answer. */
export function commitMergedQueue(session: ChatSession, batch: MergedPromptBatch): QueuedPromptEntry[] {
  const { head, absorbed, text, attachments } = batch
  if (absorbed.length === 0) return []
  head.merged = { text, attachments }
  // With words of its own it is no mere look at the inbox any more, and stands in the transcript.
  if (text || attachments) head.inboxWake = false
  const sent = absorbed.filter(({ status }) => status === 'pending')
  for (const entry of sent) dropEntry(session, entry, 'delivered')
  return sent
}
