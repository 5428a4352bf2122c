import { isBusy } from '#common/session/state.ts'
import type { FailedTurn } from '#backend/agents/sessions/chat/session-callbacks.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { EndedTurnRetry, PendingTurnRetry } from '#common/session/record.ts'
import { markUnseen } from '../registry/mark-unseen.ts'
import { accountHoldOf } from './account-hold.ts'
import { retriesFailedTurns } from './limit-settings.ts'
import type { LimitsRoom } from './limits-room.ts'
import { repeatedTurn } from './repeated-turn.ts'
import { isReadyForTurnRetry } from './retry-readiness.ts'

/** The retries of one failed turn, until one of them ends well or nobody wants them any more. */
export interface TurnRetrySeries {
  /** The number of the retry that waits, or was sent last; from 1. */
  attempt: number
  maxAttempts: number
  /** The kind of the last failure. */
  kind?: string
  /** Absent while a retry is on its way. */
  wait?: { timer: NodeJS.Timeout; until: string }
  /** The retry on its way was due while the machine slept. The machine may soon sleep again, or have no network yet. */
  isBelated?: boolean
}

/** Failures that pass by themselves. That an account has used up its plan is another matter. */
const passingKinds = new Set<string | undefined>(['rate_limited', 'overloaded', 'server_error'])
export const isPassingFailure = (code: string | undefined): boolean => passingKinds.has(code)

/** By how much a retry must be late to have been held up by a sleep of the machine. */
const belatedMs = 10_000

/** The number of the retry from which on the user is told. */
const firstNoticedAttempt = 4

export function turnRetryOf({ memory }: LimitsRoom, id: string): PendingTurnRetry | undefined {
  const { attempt, maxAttempts, kind, wait } = memory.turnRetries.get(id) ?? {}
  if (!attempt || !maxAttempts || !wait) return undefined
  return {
    phase: 'pending',
    attempt,
    maxAttempts,
    nextRetryAt: wait.until,
    ...(kind && { kind }),
    ...(attempt >= firstNoticedAttempt && { stillFailing: true }),
  }
}

export const endedTurnRetryOf = ({ turnRetryStore }: LimitsRoom, id: string): EndedTurnRetry | undefined =>
  turnRetryStore.endedFor(id)

/** Handles a failed turn, which is tried again after a while if its cause may pass. */
export function noteTurnFailed(room: LimitsRoom, { id }: { id: string }, { error, resting }: FailedTurn): void {
  const { db, memory, times } = room
  if (!resting) return
  const before = memory.turnRetries.get(id)
  clearTimeout(before?.wait?.timer)
  // Else the short times for which a closed laptop wakes at night would use up all retries.
  const attempt = before?.isBelated ? before.attempt : (before?.attempt ?? 0) + 1
  const maxAttempts = before?.maxAttempts ?? times.turnRetryWaitsMs.length
  const row = db.getSessionMetadata(id)
  const isPassing = isPassingFailure(error.code) && row !== undefined && !accountHoldOf(room, row)
  if (isPassing && attempt <= maxAttempts && retriesFailedTurns(db)) {
    return armRetry(room, id, { attempt, maxAttempts, kind: error.code })
  }
  memory.turnRetries.delete(id)
  if (!before) return
  const reason = isPassing ? 'exhausted' : error.code === 'quota_exhausted' ? 'limit' : 'stopped'
  reportEnd(room, id, { reason, tries: before.attempt, kind: error.code })
}

function armRetry(room: LimitsRoom, id: string, series: Omit<TurnRetrySeries, 'wait'>): void {
  const { live, memory, times, turnRetryStore } = room
  const { attempt, maxAttempts, kind } = series
  const waits = times.turnRetryWaitsMs
  const waitMs = waits[Math.min(attempt, waits.length) - 1] ?? 0
  const until = new Date(Date.now() + waitMs).toISOString()
  const timer = setTimeout(() => {
    const due = memory.turnRetries.get(id)
    if (due) due.isBelated = Date.now() - Date.parse(until) > belatedMs
    if (isReadyForTurnRetry(room, id)) void sendRetry(room, id)
    else endTurnRetry(room, id, 'stopped')
  }, waitMs).unref()
  memory.turnRetries.set(id, { ...series, wait: { timer, until } })
  turnRetryStore.storePending(id, { attempt, maxAttempts, nextRetryAt: until, ...(kind && { kind }) })
  live.acp.get(id)?.recordUpdate({
    type: 'status',
    state: 'errored',
    notice: { kind: 'turn_retry_armed', attempt, maxAttempts, nextRetryAt: until, failure: kind },
  })
}

async function sendRetry(room: LimitsRoom, id: string, { manual = false } = {}): Promise<void> {
  const { db, delivery, live, logger, memory } = room
  const series = memory.turnRetries.get(id)
  if (!series) return
  clearTimeout(series.wait?.timer)
  series.wait = undefined
  const { attempt, maxAttempts } = series
  const log = live.acp.get(id)?.updates.snapshot().log ?? (live.has(id) ? [] : db.getSessionUpdates(id))
  const turnRetry = { attempt, maxAttempts, ...(manual && { manual }) }
  try {
    for (const prompt of repeatedTurn(log)) await delivery.sendPrompt(id, { ...prompt, unattended: true, turnRetry })
  } catch (err) {
    logger.warn('a failed turn was not sent again', { sessionId: id, err })
    if (memory.turnRetries.get(id) !== series) return
    memory.turnRetries.delete(id)
    reportEnd(room, id, { reason: 'stopped', tries: attempt - 1, kind: series.kind })
  }
}

/** Ends the retries of a failed turn on which the session no longer rests. */
export function noteFailureLeft(room: LimitsRoom, id: string): void {
  const { live, memory } = room
  const series = memory.turnRetries.get(id)
  if (!series) return
  // Something else got the session going.
  if (series.wait) return endTurnRetry(room, id, 'message')
  const state = live.get(id)?.session.state
  const isUnderWay = state && (isBusy(state) || state === 'spawning' || live.acp.get(id)?.hasParkedPrompts())
  if (!isUnderWay) memory.turnRetries.delete(id)
}

/** Gives up the retry that waits, because the session ends or goes on in another way. */
export function endTurnRetry(room: LimitsRoom, id: string, reason: EndedTurnRetry['reason']): void {
  const { memory } = room
  const series = memory.turnRetries.get(id)
  if (!series) return
  memory.turnRetries.delete(id)
  if (!series.wait) return
  clearTimeout(series.wait.timer)
  reportEnd(room, id, { reason, tries: series.attempt - 1, kind: series.kind })
}

function reportEnd(
  room: LimitsRoom,
  id: string,
  { reason, tries, kind }: { reason: EndedTurnRetry['reason']; tries: number; kind?: string },
): void {
  const { db, live, logger, operations, records, stream, turnRetryStore } = room
  if (operations.isShuttingDown || operations.isDeleted(id)) return
  const ended = { reason, tries, at: new Date().toISOString(), ...(kind && { failure: kind }) }
  // Whoever writes to the session has seen how it stood.
  if (reason === 'message') turnRetryStore.clearPending(id)
  else turnRetryStore.storeEnded(id, ended)
  const session = live.acp.get(id)
  if (session || (!live.has(id) && db.hasSessionUpdates(id))) {
    const state = !session || session.state === 'running' ? 'errored' : session.state
    try {
      stream.recordUpdates(id, [{ type: 'status', state, notice: { kind: 'turn_retry_ended', ...ended } }])
    } catch (err) {
      logger.warn('turn retry end row not stored', { sessionId: id, err })
    }
  }
  records.broadcastSession(id)
  // Nobody was told of the failure as long as there was hope.
  if (reason === 'message' || session?.state !== 'errored') return
  stream.forgetLastState(id)
  stream.routeState(id, 'errored')
}

/** Sends the failed turn again without a wait. */
export async function retryTurnNow(room: LimitsRoom, id: string): Promise<void> {
  await retryAtOnce(room, id, 1)
}

/** Sends the failed turn again without a wait, and as many times more as a new series has when it fails again. */
export async function keepRetryingTurn(room: LimitsRoom, id: string): Promise<void> {
  await retryAtOnce(room, id, room.times.turnRetryWaitsMs.length)
}

async function retryAtOnce(room: LimitsRoom, id: string, more: number): Promise<void> {
  const { live, memory, turnRetryStore } = room
  if (!isReadyForTurnRetry(room, id)) {
    throw new CodedError('turn_retry_unavailable', 'There is no failed turn to send again.', { kind: 'conflict' })
  }
  const ended = turnRetryStore.endedFor(id)
  const kind = live.acp.get(id)?.lastError?.code ?? ended?.failure
  const before = memory.turnRetries.get(id) ?? { attempt: (ended?.tries ?? 0) + 1, maxAttempts: 0, kind }
  const maxAttempts = Math.max(before.maxAttempts, before.attempt + more - 1)
  memory.turnRetries.set(id, { ...before, maxAttempts })
  await sendRetry(room, id, { manual: true })
}

/** Ends the retries, or dismisses the notice of how they ended. */
export async function stopTurnRetry(room: LimitsRoom, id: string): Promise<void> {
  const { records, turnRetryStore } = room
  if (turnRetryOf(room, id)) endTurnRetry(room, id, 'stopped')
  else if (turnRetryStore.clearEnded(id)) records.broadcastSession(id)
}

/** Ends the retries that waited when the last back end ended: they aren't made by themselves. */
export function endRetriesOfLastRun(room: LimitsRoom): void {
  const { db, logger, stream, turnRetryStore } = room
  for (const { sessionId, ended } of turnRetryStore.endWaitingAfterRestart(new Date().toISOString())) {
    try {
      // Nobody was told of the failure as long as there was hope.
      markUnseen(room, sessionId)
      if (!db.hasSessionUpdates(sessionId)) continue
      const notice = { kind: 'turn_retry_ended', ...ended } as const
      stream.recordUpdates(sessionId, [{ type: 'status', state: 'errored', notice }])
    } catch (err) {
      logger.warn('turn retry end row not stored', { sessionId, err })
    }
  }
}
