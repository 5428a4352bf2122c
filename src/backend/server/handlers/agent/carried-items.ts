import { randomUUID } from 'node:crypto'
import { reportError } from '#backend/foundation/crash-privacy/crash-reporter.ts'
import type { ReviewItems } from '#backend/tasks/review-items/review-items.ts'

interface CarriedItems {
  sessionId: string
  promptId: string | undefined
  reviewItemIds: readonly string[] | undefined
}

/** Keeps the comments that a prompt carries in step with it: on their way as long as it is, and sent once it is taken. */
export async function sendWithItems<Answer>(
  reviewItems: ReviewItems,
  { sessionId, promptId = randomUUID(), reviewItemIds }: CarriedItems,
  send: (promptId: string) => Promise<Answer>,
): Promise<Answer> {
  if (!reviewItemIds) return send(promptId)
  const endSend = reviewItems.beginSend(sessionId, reviewItemIds, promptId)
  try {
    const answer = await send(promptId)
    reportFailure('sendPrompt', () => reviewItems.markSent(sessionId, reviewItemIds, promptId))
    return answer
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
