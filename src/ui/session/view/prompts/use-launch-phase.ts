import { isFoundAgain } from '#common/session/activity.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { useNextDeadlineNow } from '#ui/shell/hooks/use-next-deadline-now.ts'
import { isTurnActive } from '../status/session-facts.ts'

/** How long a new session's agent has been silent. */
export type LaunchPhase = 'none' | 'starting' | 'still-waiting' | 'gave-up'

const stillWaitingMs = 8_000
/** After this time, the view says that the agent doesn't answer. */
export const gaveUpMs = 45_000

export interface LaunchFacts {
  /** In milliseconds. */
  since: number
  deadlines: readonly number[]
}

/** Null once the agent has said or done something, and for a session without a waiting prompt. */
export function sessionLaunchFacts(
  session: SessionRecord,
  entries: readonly TranscriptEntry[] | null,
  isWriting: boolean,
): LaunchFacts | null {
  const isExpected = session.state === 'spawning' || isTurnActive(session)
  const hasBegun = isWriting || !entries || entries.some(({ type }) => type !== 'user' && type !== 'shared_context')
  // A session that was found again after a start of Orvane has begun long ago, even if its conversation isn't read yet.
  if (!isExpected || hasBegun || isFoundAgain(session)) return null
  const since = Math.max(Date.parse(session.createdAt), session.lastStateChangeAt ?? 0)
  return { since, deadlines: [since + stillWaitingMs, since + gaveUpMs] }
}

export function launchPhaseAt({ deadlines }: LaunchFacts, now: number): LaunchPhase {
  const passed = deadlines.filter((deadline) => deadline <= now).length
  return (['starting', 'still-waiting', 'gave-up'] as const)[passed]!
}

export function useLaunchPhase(
  session: SessionRecord,
  entries: readonly TranscriptEntry[] | null,
  isWriting: boolean,
): LaunchPhase {
  const facts = sessionLaunchFacts(session, entries, isWriting)
  const now = useNextDeadlineNow(facts?.deadlines ?? [])
  return facts ? launchPhaseAt(facts, now) : 'none'
}
