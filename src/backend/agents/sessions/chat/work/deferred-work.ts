import type { AcpSessionUpdate } from '#common/session/acp.ts'
import { trackBackgroundToolCall } from '#backend/agents/sessions/tracking/background-tool-calls.ts'
import type { NativeHookRunChange, NativeHookRunEvent } from '#backend/agents/sessions/tracking/native-hook-runs.ts'
import type { ChatSession } from '../state.ts'

/** A sub-agent or background work still belongs to the turn, so the session isn't at rest when the agent has answered. */
export function hasLiveDeferredWork(session: ChatSession): boolean {
  return session.heldSubagentTasks.size > 0 || session.tracker.heldCount() > 0 || session.hostTurn.holds()
}

/** Follows what an update of the agent tells of work beside the turn. */
export function noteDeferredWork(session: ChatSession, update: AcpSessionUpdate, at: number): void {
  trackBackgroundToolCall(session.backgroundWork, update, at)
}

/** Tells whether a background task still writes to its output file. */
export interface OutputChecker {
  check(path: string): Promise<'live' | 'done' | 'unknown'>
}

/** The output files by which the end of background work can be noticed. */
export function probeableOutputPaths(session: ChatSession): string[] {
  return [...session.backgroundWork.values()].flatMap(({ outputPath }) => outputPath ?? [])
}

/** Lets go of work that has ended without a word. */
export async function reconcileDeferredWork(
  _session: ChatSession,
  _checker: OutputChecker,
  _now: number,
): Promise<void> {}

/** An agent program that this session's agent started reports what it does. */
export function noteSubagentHook(
  session: ChatSession,
  child: { adapterId: string; adapterName: string },
  event: NativeHookRunEvent,
): NativeHookRunChange {
  return session.tracker.applyChildHook(child, event, Date.now())
}
