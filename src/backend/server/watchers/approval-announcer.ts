/*
 * Keeps a map of the approval each session was last known to wait for and compares it with the
 * current answer whenever approvals change. The event only says which sessions to look at; its
 * status and approval id are not used. A session is announced when the two differ, which includes
 * moving from one approval straight to another.
 */
import { isRecord, textOf } from '#common/json/read.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

export interface AwaitedApprovals {
  /** The sessions that wait for an approval, each with that. */
  awaitingSessions(): Iterable<readonly [sessionId: string, approvalId: string]>
  awaitingApprovalOf(sessionId: string): string | undefined
}

/** Announces a session when it begins or stops waiting for an approval, because its record shows that. */
export function announceApprovalIndicators(
  events: BackendEventEmitter,
  approvals: AwaitedApprovals,
  announce: (sessionId: string) => void,
  logger: ScopedLogger,
): () => void {
  // A copy of the state at the start, so sessions that already wait are not announced until
  // something changes for them.
  const awaited = new Map(approvals.awaitingSessions())

  const onChanged = ({ changes }: { changes: readonly unknown[] }) => {
    const sessionIds = changes.map((change) => (isRecord(change) ? textOf(change.requesterSessionId) : undefined))
    // The Set makes an event with several changes of one session cause one lookup and at most one
    // announcement.
    for (const sessionId of new Set(sessionIds)) {
      if (sessionId === undefined) continue
      // Caught per session, so that one failure does not keep the remaining sessions of the event
      // from being handled.
      try {
        const approval = approvals.awaitingApprovalOf(sessionId)
        // Two undefined values also match: a session that neither waited before nor waits now is
        // passed over.
        if (approval === awaited.get(sessionId)) continue
        // The map is brought up to date before the announcement, so if that throws, the same
        // approval does not count as new at the next event.
        if (approval === undefined) awaited.delete(sessionId)
        else awaited.set(sessionId, approval)
        announce(sessionId)
      } catch (err) {
        logger.warn('approval indicator not announced', { sessionId, err })
      }
    }
  }
  events.on('approvals-changed', onChanged)
  return () => void events.off('approvals-changed', onChanged)
}
