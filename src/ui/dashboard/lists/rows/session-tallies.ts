import type { SessionRecord } from '#common/session/record.ts'
import { sessionStatusDot, type SessionStatusDot } from '#ui/session/status/status-dot.ts'

type Tone = NonNullable<SessionStatusDot['tone']>

/** The most pressing first. */
const urgency: readonly (Tone | null)[] = ['attention', 'danger', 'unread', 'working', null]

export interface SessionTallies {
  /** How many sessions are in each state that is seen from afar. */
  tallies: ReadonlyMap<Tone | null, number>
  /** The session that stands for all of them. */
  lead: SessionRecord | undefined
}

const none: SessionTallies = { tallies: new Map(), lead: undefined }
const known = new WeakMap<readonly SessionRecord[], SessionTallies>()

/** What the sessions of a task do, taken together. */
export const sessionTallies = (sessions: readonly SessionRecord[]): SessionTallies =>
  sessions.length === 0 ? none : known.getOrInsertComputed(sessions, countSessions)

function countSessions(sessions: readonly SessionRecord[]): SessionTallies {
  const byTone = Map.groupBy(sessions, (session) => sessionStatusDot(session).tone)
  const leadTone = urgency.find((tone) => byTone.has(tone))
  return {
    tallies: new Map([...byTone].map(([tone, { length }]) => [tone, length])),
    lead: leadTone === undefined ? undefined : byTone.get(leadTone)![0],
  }
}
