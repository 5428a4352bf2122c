import type { EndedTurnRetry, PendingTurnRetry } from '#common/session/record.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { FailedTurn } from '#backend/agents/sessions/chat/session-callbacks.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export function turnRetryOf(_context: ManagerContext, _id: string): PendingTurnRetry | undefined {
  return undefined
}

export function endedTurnRetryOf(_context: ManagerContext, _id: string): EndedTurnRetry | undefined {
  return undefined
}

/** A turn failed; a passing cause is tried again after a while. */
export function noteTurnFailed(_context: ManagerContext, _session: AcpAgentSession, _failure: FailedTurn): void {}

/** Gives up the retry that waits, because the session ends or goes on in another way. */
export function endTurnRetry(_context: ManagerContext, _id: string, _reason: EndedTurnRetry['reason']): void {}

/** The session no longer rests on its failed turn. */
export function noteFailureLeft(_context: ManagerContext, _id: string): void {}

export async function retryTurnNow(_context: ManagerContext, _id: string): Promise<void> {
  return unfinished('retryTurnNow')
}

export async function keepRetryingTurn(_context: ManagerContext, _id: string): Promise<void> {
  return unfinished('keepRetryingTurn')
}

export async function stopTurnRetry(_context: ManagerContext, _id: string): Promise<void> {
  return unfinished('stopTurnRetry')
}
