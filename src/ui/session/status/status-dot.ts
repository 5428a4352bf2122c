/*
 * Derives the colour and pulse of a session's dot from its display phase. The first phase that
 * matches wins, and only the working tone pulses.
 */
import { isRetryPending } from '#common/session/activity.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { isSessionViewed } from '#ui/session/view/actions/seen.ts'
import { displayPhase, isAsleep } from '#ui/session/view/status/session-facts.ts'

export interface SessionStatusDot {
  /** The colour of the dot, by what it says; null for no dot. */
  tone: 'attention' | 'danger' | 'working' | 'unread' | null
  pulse: boolean
}

export function sessionStatusDot(session: SessionRecord): SessionStatusDot {
  const phase = displayPhase(session)
  if (phase === 'waiting') return { tone: 'attention', pulse: false }
  if (phase === 'errored') return { tone: 'danger', pulse: false }
  // An idle session that is about to retry counts as working, so its dot doesn't vanish between
  // two tries.
  const isRetried = phase === 'idle' && isRetryPending(session)
  if (isRetried || phase === 'running' || phase === 'spawning' || phase === 'background') {
    return { tone: 'working', pulse: true }
  }
  // An unread session gets no dot while it is asleep or once it has been viewed.
  const isNews = phase === 'unread' && !isAsleep(session) && !isSessionViewed(session.id)
  return { tone: isNews ? 'unread' : null, pulse: false }
}
