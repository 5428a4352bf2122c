import { isErrorSetAside, isFoundAgain } from '#common/session/activity.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { isBusy, isOver, type SessionState } from '#common/session/state.ts'

/** Whether the back end has put the agent to sleep. The next prompt wakes it. */
export const isAsleep = ({ sleptAt }: SessionRecord): boolean => sleptAt !== undefined

/** Whether no agent runs, and none is being started. */
export const isDormant = ({ state }: Pick<SessionRecord, 'state'>): boolean => isOver(state)

/** Whether a turn is running, or waits for an answer. */
export const isTurnActive = ({ state }: SessionRecord): boolean => isBusy(state)

/**
 * Work that stopping an agent would lose. `input`: text that the person has begun to type in its terminal, which only
 * the back end knows.
 */
export type LiveWork = 'turn' | 'background' | 'input'

/** The work that would be lost if the session's agent was stopped now. */
export const liveWorkOf = (session: SessionRecord): LiveWork | null =>
  isTurnActive(session) ? 'turn' : session.backgroundTasks?.length ? 'background' : null

export const hasUnreadReply = ({ state, unseen }: SessionRecord): boolean => unseen === true || state === 'unread'

export const needsUser = ({ state, pendingRequests = [] }: SessionRecord): boolean =>
  state === 'waiting' || pendingRequests.length > 0

/** A session's state as pages show it. */
export type DisplayPhase = SessionState | 'unconfirmed' | 'paused' | 'background'

export function displayPhase(session: SessionRecord): DisplayPhase {
  const { activityUnconfirmed, awaitingApproval, backgroundTasks = [], orbiterStatus, process, state } = session
  if (activityUnconfirmed) return 'unconfirmed'
  if (orbiterStatus?.status === 'paused') return 'paused'
  if (isDormant(session)) return state
  if (needsUser(session) || awaitingApproval) return 'waiting'
  const goesOn = state === 'errored' && process !== null && isErrorSetAside(session)
  if (state !== 'idle' && !goesOn) return state
  if (session.unseen) return 'unread'
  return backgroundTasks.length > 0 ? 'background' : 'idle'
}

/** Whether Orvane is reconnecting to the session's agent, or reads what it said meanwhile. */
export function linkPhase(session: SessionRecord): 'reconnecting' | 'catching-up' | null {
  if (session.recoveryPhase === 'reconnecting') return 'reconnecting'
  return isFoundAgain(session) ? 'catching-up' : null
}

/** In milliseconds; 0 when unknown. */
export const lastActivityAt = ({ lastActiveAt, lastReceivedAt, lastSentAt }: SessionRecord): number =>
  Math.max(0, ...[lastActiveAt, lastReceivedAt, lastSentAt].map((time) => Date.parse(time ?? '') || 0))

/** The beginning of a session's id, which is enough to tell sessions apart. */
export const shortSessionId = (id: string): string => id.slice(0, 8)
