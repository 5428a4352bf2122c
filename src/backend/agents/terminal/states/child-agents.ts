/*
 * Applies the hook events of a child agent program to the session's tracker, and passes the start
 * and end of its run on to `childRuns`. The key made from adapter and conversation names both the
 * tracked run and its timer. A run ends by its own event or, when no event comes for
 * `childRunSilenceMs`, by the timer.
 */
import type { TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import { nativeHookRunKey } from '#backend/agents/sessions/tracking/native-hook-runs.ts'
import type { TerminalSession } from '../terminal-session.ts'

/** Follows an agent program that the session's agent started: while it works, the session's turn isn't over. */
export function watchChildAgentRun(session: TerminalSession, adapterId: string, event: TerminalHookSignal): void {
  const { id: sessionId, run, tracker, services } = session
  const { childRuns, launching, logger, times } = services
  const { sessionId: conversationId, transcriptPath } = event
  const key = nativeHookRunKey(adapterId, conversationId)
  const adapterName = launching.getAdapterMap().get(adapterId)?.name ?? adapterId
  const { change } = tracker.applyChildHook({ adapterId, adapterName }, event, Date.now())
  if (change === 'started') {
    childRuns.started(sessionId, {
      adapterId,
      conversationId,
      startedAt: Date.now(),
      ...(transcriptPath && { transcriptPath }),
    })
  }
  if (change === 'ended') childRuns.ended(sessionId, adapterId, conversationId)
  // Setting a timer replaces the one of the same name, so the silence is measured from the latest
  // event, not from the start.
  if (!tracker.childRun(key)) return void run.timers.clear(key)
  run.timers.set(key, times.childRunSilenceMs, () => {
    // Both are checked when the timer fires, since the session may have stopped by then.
    // `childRuns` hears of an end only if the tracker did end the run.
    if (!session.isRunning || !tracker.endChildRun(key)) return
    logger.info('letting go of a child agent CLI that went silent', { sessionId, adapterId, conversationId })
    childRuns.ended(sessionId, adapterId, conversationId)
  })
}
