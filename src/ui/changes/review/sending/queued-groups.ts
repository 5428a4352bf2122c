import type { ReviewItem } from '#common/reviews/review-item.ts'
import { compareLines, type SessionCandidate } from '../comments/comment-status.ts'

export interface QueuedGroups {
  unsent: readonly ReviewItem[]
  /** In the order in which their sessions first appear. */
  queued: readonly { session: SessionCandidate; items: readonly ReviewItem[] }[]
  /** Comments that wait for a session that is closed. */
  missing: readonly ReviewItem[]
}

/** The comments of a place that can still be sent. */
export function groupQueued(comments: Iterable<ReviewItem>, candidates: readonly SessionCandidate[]): QueuedGroups {
  const waiting = [...comments]
    .filter(({ kind, resolvedAt, sendingSessionId, sending, delivery }) => {
      const isOnItsWay = sending || sendingSessionId !== null
      return kind === 'comment' && resolvedAt === null && !isOnItsWay && delivery.state !== 'sent'
    })
    .toSorted((one, other) => one.path.localeCompare(other.path) || compareLines(one, other))
  const bySession = Map.groupBy(waiting, ({ delivery }) => (delivery.state === 'attached' ? delivery.sessionId : null))
  const unsent = bySession.get(null) ?? []
  const queued: { session: SessionCandidate; items: ReviewItem[] }[] = []
  const missing: ReviewItem[] = []
  for (const [sessionId, items] of bySession) {
    if (sessionId === null) continue
    const session = candidates.find(({ id }) => id === sessionId)
    if (session) queued.push({ session, items })
    else missing.push(...items)
  }
  return { unsent, queued, missing }
}
