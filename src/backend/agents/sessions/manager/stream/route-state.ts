import { isBusy, isOver, type SessionState } from '#common/session/state.ts'
import { later } from '../registry/ownership.ts'
import type { StreamRoom } from './stream-room.ts'

const newsStates = new Set<SessionState>(['unread', 'waiting', 'errored'])

/**
 * Takes the new state of a session, chat or terminal: marks it as unseen when that is news, and tells the inbox. A
 * state that was reported before changes nothing. Answers the state before.
 */
export function routeState(room: StreamRoom, id: string, state: SessionState): SessionState | undefined {
  const { limits, live, memory, operations, records, unseen } = room
  later(room, id, () => limits.retryDeferredAutomaticMove(id))
  const before = memory.lastStates.get(id)
  memory.lastStates.set(id, state)
  if (state === before) return before

  // The user goes on with it, so nobody has to be told any more.
  if (state === 'running') records.setAuthRecovered(id, false)
  const hasFailed = state === 'errored' || live.get(id)?.turnFailure() !== undefined
  // Whoever deals with the failure tells of it when that is done.
  if (hasFailed && limits.turnRetryOf(id)) return before
  // A move to another account ends the agent, and the next one rests before it goes on.
  const isMoving = operations.has(id, 'account-move') && !isBusy(state)
  if ((hasFailed || state === 'unread' || isMoving) && limits.holdsStateChange(id, state)) return before

  tellInbox(room, id, { before, state })
  if (isNews(room, id, { before, state, hasFailed })) unseen.add(id)
  return before
}

interface StateChange {
  before: SessionState | undefined
  state: SessionState
}

/** Tells the inbox of the new state, where those are told who wait for the session. */
function tellInbox(room: StreamRoom, id: string, { before, state }: StateChange): void {
  const { inbox, live, memory, operations } = room
  // An agent that rested goes on as another one, which is no end to whoever waits for it.
  const isReplaced = operations.has(id, 'account-move') || operations.has(id, 'restart')
  const endsWork = memory.heldRests.delete(id) || (before !== undefined && isBusy(before))
  if (live.acp.get(id)?.tracker.unreadHeld) memory.heldRests.add(id)
  if (isOver(state) && isReplaced && !endsWork) {
    memory.heldEnds.add(id)
    return
  }
  if (isOver(state) && operations.has(id, 'sleep')) return
  const entry = live.get(id)
  const turnFailure = entry?.turnFailure()
  // An agent that is started again rests for a moment before it has its prompt.
  const hasJustStarted = before === 'spawning' && state === 'idle'
  const landedQuietly = hasJustStarted || (entry?.landedQuietly() ?? false)
  later(room, id, () => inbox.stateChanged(id, { state, turnFailure, landedQuietly }))
}

/** Whether the person has to see the new state. */
function isNews(
  { db, live, operations }: StreamRoom,
  id: string,
  { before, state, hasFailed }: StateChange & { hasFailed: boolean },
): boolean {
  const hasBrokenOff = isOver(state) && before !== undefined && (isBusy(before) || before === 'errored' || hasFailed)
  const isUnexpected = hasBrokenOff && !operations.isShuttingDown && !operations.has(id, 'stop')
  // A chat that is found again has its unread mark from its row: what the last back end has told is no news.
  const isFoundAgain = before === undefined && live.acp.has(id) && operations.has(id, 'reattach')
  const isKnown = isFoundAgain && db.getSessionMetadata(id)?.lastState === state
  return !isKnown && (newsStates.has(state) || (hasFailed && !isOver(state)) || isUnexpected)
}

/** Reports the end of an agent after all, when the one that was to follow has not come. */
export function reportHeldEnd(room: StreamRoom, id: string): void {
  const { inbox, live, memory } = room
  const state = live.get(id)?.session.state ?? 'terminated'
  if (!memory.heldEnds.delete(id) || !isOver(state)) return
  later(room, id, () => inbox.stateChanged(id, { state, landedQuietly: false }))
}

/** Forgets the last state, so that the next one is news even when it is the same. */
export function forgetLastState({ memory }: StreamRoom, id: string): void {
  memory.lastStates.delete(id)
}
