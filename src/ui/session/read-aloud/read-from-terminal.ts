import { wait } from '#common/async/wait.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { foldHistoryPage } from '#ui/session/transcript/stream/history/fold-history.ts'
import { historyBudget } from '#ui/session/transcript/stream/history/live-stream.ts'
import { shownRows } from '#ui/session/transcript/stream/shown-rows.ts'
import { locateTextInRendered } from './locate-text.ts'
import type { ReadAloudEngine, SpokenReply } from './read-aloud-engine.ts'
import { spokenReplyOf } from './read-from-message.ts'

const newestRequests = new Map<string, object>()

/** Answers a function that turns false when the person has asked for another reading, or for silence. */
function beginRequest(sessionId: string): () => boolean {
  const own = {}
  newestRequests.set(sessionId, own)
  return () => newestRequests.get(sessionId) === own
}

export const cancelReadRequest = (sessionId: string): void => void newestRequests.delete(sessionId)

export interface ReadAloudContext {
  agent: Pick<BackendClient['agent'], 'getSessionHistory'>
  read: ReadAloudEngine['read']
  onNoReply: () => void
  onNoMatch: () => void
  onFailed: () => void
  /** The pause in milliseconds before a reply that is still being written is read again. */
  wait: number
}

const maxAttempts = 5

/**
 * Reads the agent's replies aloud, beginning with the reply that holds a line of the terminal, or with the last one.
 */
export async function readAloudFromTerminal(
  { agent, read, onNoReply, onNoMatch, onFailed, wait: retryMs }: ReadAloudContext,
  sessionId: string,
  lines: readonly string[] = [],
): Promise<void> {
  const isCurrent = beginRequest(sessionId)
  let replies: readonly SpokenReply[] = []
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    const history = await readReplies(agent, sessionId).catch(() => null)
    if (!isCurrent()) return
    if (!history) return onFailed()
    ;({ replies } = history)
    if (replies.length > 0 || !history.isGrowing || attempt === maxAttempts) break
    await wait(retryMs)
    if (!isCurrent()) return
  }
  if (replies.length === 0) return onNoReply()

  const match = lines.length > 0 ? findReply(replies, lines) : { index: replies.length - 1 }
  const first = match && replies[match.index]
  if (!first) return onNoMatch()
  read({
    anchor: { sessionId, messageId: first.messageId },
    queue: replies.slice(match.index),
    ...(match.startOffset !== undefined && { startOffset: match.startOffset }),
  })
}

async function readReplies(agent: ReadAloudContext['agent'], sessionId: string) {
  const page = await agent.getSessionHistory(sessionId, undefined, historyBudget)
  const { state } = foldHistoryPage(undefined, page, sessionId)
  const replies = shownRows(state).flatMap(spokenReplyOf)
  return { replies, isGrowing: state.openTurnPromptIds.size > 0 }
}

/** Whether a line is long enough to be found: a few letters stand in any reply. */
const saysEnough = (line: string) => line.replace(/[^\p{L}\p{N}]/gu, '').length >= 4

/** Finds the reply for the nearest line that any reply contains; of several replies, the latest. */
function findReply(
  replies: readonly SpokenReply[],
  lines: readonly string[],
): { index: number; startOffset?: number } | undefined {
  for (const line of lines.filter(saysEnough)) {
    for (let index = replies.length - 1; index >= 0; index--) {
      const place = locateTextInRendered(replies[index]!.markdown, line)
      if (place) return { index, startOffset: place.start }
    }
  }
  return undefined
}
