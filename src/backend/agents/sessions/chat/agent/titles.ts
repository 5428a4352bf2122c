import { titleWithoutItemIds } from '#common/reviews/quote-header.ts'
import { opensOnTag } from '#common/prompts/injected-context.ts'
import { publishState } from '../stream.ts'
import type { ChatSession } from '../state.ts'

const maxPages = 20

/**
 * Asks the agent for the conversation's title, which many agents only make some time after the first turn. Answers
 * whether there is one.
 */
export function tryFetchTitle(session: ChatSession): Promise<boolean> {
  if (session.titleFetchInFlight) return session.titleFetchInFlight
  const { titleFetchedAt, connection, acpSessionId, limits } = session
  if (session.titleFetchGaveUp) return Promise.resolve(false)
  const now = Date.now()
  const sinceMs = titleFetchedAt === null ? Infinity : now - titleFetchedAt
  if (sinceMs < limits.titleRetryMs) {
    scheduleRetry(session, limits.titleRetryMs - sinceMs)
    return Promise.resolve(false)
  }
  if (!connection || acpSessionId === undefined || connection.signal.aborted) return Promise.resolve(false)

  session.titleFetchedAt = now
  clearTimeout(session.titleRetryTimer)
  session.titleRetryTimer = undefined
  const isFirst = titleFetchedAt === null
  const fetching = readTitle(session).then((title) => {
    session.titleFetchInFlight = null
    if (title) adoptTitle(session, title)
    const isUnchanged = session.titleFetchedAt === now && !session.titleFetchGaveUp && session.connection === connection
    if (!title && isFirst && isUnchanged && !connection.signal.aborted) scheduleRetry(session, limits.titleRetryMs)
    return title !== undefined || session.hasResolvedTitle
  })
  session.titleFetchInFlight = fetching
  return fetching
}

/**
 * The title in what an agent reports. Some report the beginning of the first prompt; where that is the context which
 * Orvane put in front of the person's words, there is no title.
 */
export function reportedTitle(reported: string | null | undefined): string | undefined {
  const title = titleWithoutItemIds(reported ?? '').trim()
  return title && !opensOnTag(title) ? title : undefined
}

/** Takes over the agent's name for the conversation. A name that the user gave stays. */
export function adoptTitle(session: ChatSession, title: string): void {
  session.hasResolvedTitle = true
  if (session.label === title) return
  session.label = title
  publishState(session)
}

function scheduleRetry(session: ChatSession, ms: number): void {
  session.titleRetryTimer ??= setTimeout(() => {
    session.titleRetryTimer = undefined
    void tryFetchTitle(session)
  }, ms).unref()
}

async function readTitle(session: ChatSession): Promise<string | undefined> {
  const { connection, acpSessionId, worktreePath: cwd, logger } = session
  if (!session.agentListsSessions) {
    session.titleFetchGaveUp = true
    return undefined
  }
  try {
    let cursor: string | null | undefined
    for (let page = 0; page < maxPages; page++) {
      const { sessions, nextCursor } = await connection!.listSessions({ cwd, ...(cursor && { cursor }) })
      const found = sessions.find(({ sessionId }) => sessionId === acpSessionId)
      if (found) return reportedTitle(found.title)
      if (!nextCursor) return undefined
      cursor = nextCursor
    }
  } catch (err) {
    logger.debug('the title could not be read', { err })
  }
  return undefined
}
