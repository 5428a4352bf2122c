/*
 * Carries news of child runs from the tracker into the session's state and its callbacks. A run
 * ends through a hook event, an explicit call or long silence, and each way reports it with
 * `reportEnd` inside `withWorkSettled`, so that a turn held by that run alone can land.
 */
import { isResting } from '#common/session/state.ts'
import {
  nativeHookRunKey,
  type NativeHookRun,
  type NativeHookRunChange,
  type NativeHookRunEvent,
} from '#backend/agents/sessions/tracking/native-hook-runs.ts'
import { setState } from '../state-changes.ts'
import type { ChatSession } from '../state.ts'
import { publishState, runEffect } from '../stream.ts'
import { hasHeldWork } from './deferred-work.ts'
import { withWorkSettled } from './work-settlement.ts'

/** Follows agent programs that this session's agent started, by what their hooks tell. */

export function noteSubagentHook(
  session: ChatSession,
  child: { adapterId: string; adapterName: string },
  event: NativeHookRunEvent,
): NativeHookRunChange {
  // Read before `applyChildHook` changes the tracker. The default of `withWorkSettled` would be
  // taken after the change, and would miss that work was held until now.
  const hadHeldWork = hasHeldWork(session)
  const answer = session.tracker.applyChildHook(child, event, Date.now())
  // Most events say nothing new, and need not be stored.
  if (answer.change === 'unchanged') return answer
  const { change, run } = answer
  const settle = () => {
    // A busy child wakes a resting session, except after a cancel.
    const wakes = run.busy && isResting(session.state) && session.lastStopReason !== 'cancelled'
    if (change === 'ended') reportEnd(session, run)
    else if (wakes) setState(session, 'running')
    publishState(session)
  }
  withWorkSettled(session, settle, hadHeldWork)
  return answer
}

/** Ends a run of a program that belonged to an earlier run of this agent. */
export function endSubagentRun(session: ChatSession, adapterId: string, conversationId: string): void {
  withWorkSettled(session, () => {
    const run = session.tracker.endChildRun(nativeHookRunKey(adapterId, conversationId))
    if (run) reportEnd(session, run)
  })
}

export function reapSilentSubagentRuns(session: ChatSession, now: number, awakeSince: number): void {
  // Without runs there is nothing to settle, so no settlement is started.
  if (!session.tracker.hasChildRuns()) return
  withWorkSettled(session, () => {
    for (const run of session.tracker.reapSilentChildRuns(now, awakeSince)) {
      const { adapterId, conversationId } = run
      session.logger.info('reaping a child agent CLI that went silent', { adapterId, conversationId })
      reportEnd(session, run)
    }
  })
}

function reportEnd(session: ChatSession, run: NativeHookRun): void {
  runEffect(session, () => session.callbacks.onSubagentRunEnded(session, run))
}
