import { useMemo } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { sessionStatusDot, type SessionStatusDot } from '#ui/session/status/status-dot.ts'
import type { SessionWait } from '#ui/session/view/status/attention.ts'
import { needsUser } from '#ui/session/view/status/session-facts.ts'
import { taskWait } from './task-facts.ts'

type Tone = NonNullable<SessionStatusDot['tone']>

/** The most pressing first. */
const urgency: readonly (Tone | null)[] = ['attention', 'danger', 'unread', 'working', null]

export interface SessionTallies {
  /** How many sessions are in each state that is seen from afar. */
  tallies: ReadonlyMap<Tone | null, number>
  wantsUser: boolean
  /** Some session has something to show. */
  lit: boolean
  /** The session that stands for all of them. */
  lead: SessionRecord | undefined
  /** Null unless it was asked for. */
  wait: SessionWait | null
}

/** What the sessions of a task do, taken together. */
export const useSessionTallies = (sessions: readonly SessionRecord[], describesWait = false): SessionTallies =>
  useMemo(() => {
    const byTone = Map.groupBy(sessions, (session) => sessionStatusDot(session).tone)
    const leadTone = urgency.find((tone) => byTone.has(tone))
    return {
      tallies: new Map([...byTone].map(([tone, { length }]) => [tone, length])),
      wantsUser: sessions.some(needsUser),
      lit: leadTone != null,
      lead: leadTone === undefined ? undefined : byTone.get(leadTone)![0],
      wait: describesWait ? taskWait(sessions) : null,
    }
  }, [sessions, describesWait])
