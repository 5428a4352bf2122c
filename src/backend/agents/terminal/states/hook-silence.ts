import type { TerminalSession } from '../terminal-session.ts'
import { commitTerminalState } from './commit.ts'

const owesHook = ({ statusFromOutput, run, isRunning }: TerminalSession) =>
  !statusFromOutput && !run.hookSeenSinceSpawn && isRunning

/**
 * Expects a hook, and notes when none comes. `qualifies`: the program is known to be past its dialogs, so silence means
 * that its hooks are broken.
 */
export function armHookSilenceWatch(session: TerminalSession, qualifies = false): void {
  const { run, services } = session
  if (!owesHook(session) || (run.hookOwed && (!qualifies || run.hooksSilentQualified))) return
  run.hookOwed = true
  run.hooksSilentQualified ||= qualifies
  run.timers.set('hook-silence', services.times.hookSilenceMs, () => lapse(session))
}

async function lapse(session: TerminalSession): Promise<void> {
  const { id: sessionId, adapterId, run, services, retainedPrompt } = session
  if (!owesHook(session)) return
  // A program that tells its status is followed by that.
  run.hooksSilentLapsed = !run.programDriver
  if (retainedPrompt) retainedPrompt.awaitingSignal = false
  commitTerminalState(session)
  if (!run.hooksSilentQualified || run.programDriver) return
  await services.hooks
    .reportHooksSilent(sessionId, adapterId)
    .catch((err: unknown) => services.logger.warn('reporting silent hooks failed', { sessionId, err }))
}

export function noteStatusLineReading(session: TerminalSession): void {
  const { run, adapter } = session
  if (run.freshProcess && (run.hookOwed || !adapter.hooks?.firstHookWithFirstPrompt)) armHookSilenceWatch(session, true)
}

export function noteHookHeard({ run }: TerminalSession): void {
  run.hookSeenSinceSpawn = true
  run.hookOwed = run.hooksSilentLapsed = run.hooksSilentQualified = false
  run.timers.clear('hook-silence')
}
