import type { LimitOutcome, SessionRecord } from './record.ts'
import { isBusy, isOver, type SessionState } from './state.ts'

export type SessionDisplayState = SessionState | 'unconfirmed' | 'paused' | 'background'

/** No agent runs behind the record, so what it says of live work is old. */
const isStoredState = ({ state, lastState }: SessionRecord) => state === 'disconnected' && lastState !== undefined
/** The agent is gone, or never came. */
const isHardError = ({ state, process }: SessionRecord) => state === 'errored' && process === null
const isWaiting = ({ state, pendingRequests = [], blockedOn }: SessionRecord) =>
  state === 'waiting' || (!isOver(state) && (pendingRequests.length > 0 || blockedOn !== undefined))
const isFailure = ({ state }: SessionRecord) => state === 'errored'
/** Until when the work that a usage limit cut off waits, to go on by itself: as it stood, or as a prompt that is held. */
export function limitWaitOf({ limitHeld, limitOutcome, limitWaiting }: SessionRecord): SessionRecord['limitWaiting'] {
  if (limitWaiting || !limitHeld) return limitWaiting
  if (limitOutcome?.kind !== 'waiting' && limitOutcome?.kind !== 'no-room') return undefined
  return { releaseAt: limitOutcome.releaseAt ?? null }
}

/** Whether the session has had another turn since a usage limit cut one off. */
export const hasGoneOnAfter = ({ limitAt }: LimitOutcome, { lastSentAt = '' }: Pick<SessionRecord, 'lastSentAt'>) =>
  limitAt < Date.parse(lastSentAt)

/** Orvane goes on by itself, so nobody needs to look at the error. */
export const isErrorSetAside = (record: SessionRecord) =>
  isRetryPending(record) ||
  limitWaitOf(record) !== undefined ||
  record.limitOutcome?.kind === 'deciding' ||
  record.authRecovered === true
/** Orvane was started anew and finds its agent again, which may have rested all the time. */
export const isFoundAgain = ({ state, lastState, recoveryPhase }: SessionRecord): boolean =>
  recoveryPhase !== undefined || (state === 'spawning' && lastState !== undefined && lastState !== 'spawning')
const isStarting = ({ state, recoveryPhase }: SessionRecord) => state === 'spawning' || recoveryPhase !== undefined

export function sessionDisplayState(record: SessionRecord): SessionDisplayState {
  const { state, lastState, unseen } = record
  const isStored = isStoredState(record)
  if (isHardError(record)) return 'errored'
  if (isWaiting(record)) return 'waiting'
  if (!isStored && record.activityUnconfirmed) return 'unconfirmed'
  if (!isStored && isFailure(record) && !isErrorSetAside(record)) return 'errored'
  if (record.orbiterStatus?.status === 'paused') return 'paused'
  if (isStarting(record)) return 'spawning'
  if (isStored && lastState) return lastState === 'idle' && unseen ? 'unread' : lastState
  if (unseen && (isStored || state === 'idle')) return 'unread'
  if (state === 'idle' && !isStored && record.backgroundTasks?.length) return 'background'
  return state === 'errored' && isErrorSetAside(record) ? 'idle' : state
}

export interface SessionWaitingKind {
  kind: 'permission' | 'input'
  requestId?: string
}

export function sessionWaitingKind({ pendingRequests = [], blockedOn }: SessionRecord): SessionWaitingKind | undefined {
  const request =
    pendingRequests.find(({ source, kind }) => source === 'acp' || kind === 'plan') ?? blockedOn ?? pendingRequests[0]
  if (!request) return undefined
  if (request.kind === 'program') return { kind: blockedOn?.reason === 'permission' ? 'permission' : 'input' }
  const { kind, requestId } = request
  return { kind: kind === 'permission' ? 'permission' : 'input', ...(requestId !== undefined && { requestId }) }
}

/** The few states that another agent has to tell apart. Unread output is told beside it. */
export type AgentStateWord = 'starting' | 'running' | 'waiting' | 'idle' | 'errored' | 'stopped'

export function agentStateWord(record: SessionRecord): AgentStateWord {
  if (isOver(record.state)) return record.sleptAt ? 'idle' : 'stopped'
  const state = sessionDisplayState(record)
  if (state === 'spawning') return 'starting'
  if (state === 'waiting' || state === 'errored') return state
  // A failed turn that is sent again must not pass for a finished one.
  return state === 'background' || record.state === 'running' || isRetryPending(record) ? 'running' : 'idle'
}

export const isUnread = ({ state, lastState, unseen }: SessionRecord): boolean =>
  unseen === true || state === 'unread' || (state === 'disconnected' && lastState === 'unread')

/**
 * The session's agent ended in the middle of its work or after a failure, as with the machine, and nobody has looked
 * since.
 */
export const hasBrokenOff = (record: SessionRecord): boolean => {
  const { lastState, state, unseen } = record
  if (state !== 'disconnected' || !unseen || !lastState) return false
  // What was held for a usage limit is sent at the reset, also when its agent has ended.
  const goesOn = limitWaitOf({ ...record, limitHeld: true }) !== undefined
  return !goesOn && (isBusy(lastState) || lastState === 'errored')
}

export const isRetryPending = ({ turnRetry }: SessionRecord): boolean => turnRetry !== undefined
