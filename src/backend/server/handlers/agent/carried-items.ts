import { randomUUID } from 'node:crypto'
import { reportError } from '#backend/foundation/crash-privacy/crash-reporter.ts'
import type { OutgoingPrompt } from '#backend/agents/sessions/manager/prompts/outgoing-prompt.ts'
import type { ReviewItems } from '#backend/tasks/review-items/review-items.ts'

interface CarriedItems {
  sessionId: string
  promptId: string | undefined
  reviewItemIds: readonly string[] | undefined
}

/**
 * Keeps the comments that a prompt carries in step with it: on their way as long as it is, and sent once it is taken, even
 * if its agent cannot start yet.
 */
export async function sendWithItems<Answer>(
  reviewItems: ReviewItems,
  { sessionId, promptId = randomUUID(), reviewItemIds }: CarriedItems,
  send: (carrying: Pick<OutgoingPrompt, 'promptId' | 'reviewItems' | 'onAccepted'>) => Promise<Answer>,
): Promise<Answer> {
  if (!reviewItemIds) return send({ promptId })
  const endSend = reviewItems.beginSend(sessionId, reviewItemIds, promptId)
  const markSent = () => reviewItems.markSent(sessionId, reviewItemIds, promptId)
  try {
    return await send({
      promptId,
      reviewItems: reviewItemIds,
      onAccepted: () => reportFailure('sendPrompt', markSent),
    })
  } finally {
    endSend()
  }
}

/** Runs what only records a send: the agent has the prompt, whatever becomes of the record. */
export function reportFailure(method: string, record: () => unknown): void {
  try {
    record()
  } catch (err) {
    reportError(err, { tags: { 'api.group': 'agent', 'api.method': method } })
  }
}
