import type { AcpSessionUpdate } from '#common/session/acp.ts'
import { trackBackgroundToolCall } from '../tracking/background-tool-calls.ts'
import type { ChatSession } from './state.ts'

/** A sub-agent or background work still belongs to the turn, so the session isn't at rest when the agent has answered. */
export function hasLiveDeferredWork(session: ChatSession): boolean {
  return session.heldSubagentTasks.size > 0 || session.tracker.heldCount() > 0 || session.hostTurn.holds()
}

/** Follows what an update of the agent tells of work beside the turn. */
export function noteDeferredWork(session: ChatSession, update: AcpSessionUpdate, at: number): void {
  trackBackgroundToolCall(session.backgroundWork, update, at)
}
