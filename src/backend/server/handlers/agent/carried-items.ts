import { randomUUID } from 'node:crypto'
import { withPlacesOf } from '#common/reviews/quote-header.ts'
import { reportError } from '#backend/foundation/crash-privacy/crash-reporter.ts'
import type { OutgoingPrompt } from '#backend/agents/sessions/manager/prompts/outgoing-prompt.ts'
import type { BackendServices } from '#backend/server/services.ts'

interface CarriedItems {
  sessionId: string
  text: string
  promptId: string | undefined
  reviewItemIds: readonly string[] | undefined
}

/**
 * Sends a prompt together with its comments. They count as being sent while it is on its way, and as sent once it was
 * accepted, even if its agent can't start yet.
 */
export async function sendWithItems<Answer>(
  { agent, reviewItems, commentLines }: Pick<BackendServices, 'agent' | 'reviewItems' | 'commentLines'>,
  { sessionId, text, promptId = randomUUID(), reviewItemIds }: CarriedItems,
  send: (carrying: Pick<OutgoingPrompt, 'text' | 'promptId' | 'reviewItems' | 'onAccepted'>) => Promise<Answer>,
): Promise<Answer> {
  if (!reviewItemIds) return send({ text, promptId })
  const endSend = reviewItems.beginSend(sessionId, reviewItemIds, promptId)
  const markSent = () => reviewItems.markSent(sessionId, reviewItemIds, promptId)
  try {
    const folder = agent.findSessionRecord(sessionId)?.worktreePath
    return await send({
      text: await placeComments({ reviewItems, commentLines }, text, reviewItemIds, folder),
      promptId,
      reviewItems: reviewItemIds,
      onAccepted: () => reportFailure('sendPrompt', markSent),
    })
  } finally {
    endSend()
  }
}

/** Updates the places of comments in a prompt. An agent may have moved their lines since the page read them. */
export async function placeComments(
  { reviewItems, commentLines }: Pick<BackendServices, 'reviewItems' | 'commentLines'>,
  text: string,
  ids: readonly string[],
  folder: string | undefined,
): Promise<string> {
  const readItems = () => ids.flatMap((id) => reviewItems.get(id) ?? [])
  for (const taskId of new Set(readItems().map((item) => item.taskId))) await commentLines.follow({ taskId })
  return withPlacesOf(text, readItems(), folder)
}

/** Runs something that only records a send. A failure is reported but not thrown, because the agent has the prompt. */
export function reportFailure(method: string, record: () => unknown): void {
  try {
    record()
  } catch (err) {
    reportError(err, { tags: { 'api.group': 'agent', 'api.method': method } })
  }
}
