import { runEndReasons as reasons } from '#common/automations/run-end-reasons.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { AutomationRun, AutomationRunKey } from '#backend/storage/tables/automation-runs.ts'
import { isHeld, isStarting, isWorking, verdictFromSession, waitsForHelpers, type Verdict } from './verdicts.ts'

/** What is remembered of a claimed run until its verdict is reported. */
export interface LiveRun extends AutomationRunKey {
  taskId: string | null
  /** The session of a follow-up. Other sessions of its task are the person's. */
  expectedSessionId: string | null
  boundSessionId: string | null
  /** `active` once the bound session has begun the automation's turn. */
  progress: 'none' | 'active'
  launchedHere: boolean
  /** Whether its agent can't start yet. */
  waitsToStart: boolean
  /** Whether a live session of this back end belongs to the run. */
  liveOwned: boolean
  lastActivityAt: number
  decided: boolean
  /** Whether the run is claimed, but the outcome of its launch isn't known yet. */
  awaitingOutcome: boolean
}

export const newLiveRun = ({ runId, provider, sourceRef, authDigest }: AutomationRunKey, now: number): LiveRun => ({
  runId,
  provider,
  sourceRef,
  authDigest,
  taskId: null,
  expectedSessionId: null,
  boundSessionId: null,
  progress: 'none',
  launchedHere: false,
  waitsToStart: false,
  liveOwned: false,
  lastActivityAt: now,
  decided: false,
  awaitingOutcome: false,
})

const withReason = (found: Verdict | undefined): Verdict | undefined =>
  found && found.verdict !== 'complete' ? { ...found, reason: found.reason || reasons.sessionErrored } : found

/**
 * Updates the record from a new state of a session of the run's task, and answers the verdict that follows from it, if
 * any.
 */
export function followSession(run: LiveRun, session: SessionRecord, now: number): Verdict | undefined {
  if (!run.boundSessionId && isWorking(session) && (run.expectedSessionId ?? session.id) === session.id) {
    run.boundSessionId = session.id
  }
  if (run.boundSessionId !== session.id) return undefined
  run.lastActivityAt = now
  if (isWorking(session)) {
    run.progress = 'active'
    run.liveOwned = true
    return undefined
  }
  if (isStarting(session) && run.progress === 'none' && run.launchedHere) run.boundSessionId = null
  return withReason(verdictFromSession(session, run.progress === 'active'))
}

/**
 * Judges a run that no event has settled by the sessions of its task. Answers the session that still works for it, or
 * else its verdict.
 */
export function judgeSessions(
  row: AutomationRun,
  run: LiveRun | undefined,
  ofTask: SessionRecord[],
): { live: SessionRecord } | Verdict {
  const boundId = run?.boundSessionId ?? row.sessionId
  const followedId = boundId ?? run?.expectedSessionId
  const sessions = followedId ? ofTask.filter(({ id }) => id === followedId) : ofTask
  const live = sessions.find(
    (session) => isWorking(session) || isStarting(session) || isHeld(session) || (boundId && waitsForHelpers(session)),
  )
  if (live) return { live }
  // An agent outlives the back end, and may have finished its turn meanwhile.
  const ended = boundId && sessions[0] && withReason(verdictFromSession(sessions[0], true))
  if (ended) return ended
  const error = sessions.find(({ state, lastError }) => state === 'errored' && lastError?.message)?.lastError
  return { verdict: 'fail', reason: error?.message ?? row.pendingReason ?? reasons.sessionEnded }
}
