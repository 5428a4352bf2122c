import { isErrorSetAside, isFoundAgain } from '#common/session/activity.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { isBusy, isOver, type SessionState } from '#common/session/state.ts'

/** The back end has put the agent to sleep; the next prompt wakes it. */
export const isAsleep = ({ sleptAt }: SessionRecord): boolean => sleptAt !== undefined

/** No agent runs, and none is on its way. */
export const isDormant = ({ state }: Pick<SessionRecord, 'state'>): boolean => isOver(state)

/** The agent has a turn to do, or waits in the middle of one. */
export const isTurnActive = ({ state }: SessionRecord): boolean => isBusy(state)

/** `input`: what the person has begun to write in its terminal. Only the back end knows of that. */
export type LiveWork = 'turn' | 'background' | 'input'

/** What is lost when the session's agent is stopped now. */
export const liveWorkOf = (session: SessionRecord): LiveWork | null =>
  isTurnActive(session) ? 'turn' : session.backgroundTasks?.length ? 'background' : null

export const hasUnreadReply = ({ state, unseen }: SessionRecord): boolean => unseen === true || state === 'unread'

export const needsUser = ({ state, pendingRequests = [] }: SessionRecord): boolean =>
  state === 'waiting' || pendingRequests.length > 0

/** What a session does, as pages name it. */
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

/** Whether the session's agent is found again, or what it said meanwhile is taken in. */
export function linkPhase(session: SessionRecord): 'reconnecting' | 'catching-up' | null {
  if (session.recoveryPhase === 'reconnecting') return 'reconnecting'
  return isFoundAgain(session) ? 'catching-up' : null
}

/** Milliseconds; 0 when nobody knows. */
export const lastActivityAt = ({ lastActiveAt, lastReceivedAt, lastSentAt }: SessionRecord): number =>
  Math.max(0, ...[lastActiveAt, lastReceivedAt, lastSentAt].map((time) => Date.parse(time ?? '') || 0))

/** As much of an id as tells sessions apart. */
export const shortSessionId = (id: string): string => id.slice(0, 8)
