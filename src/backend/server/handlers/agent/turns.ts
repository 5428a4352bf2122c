/*
 * Lets a page retry a turn, keep retrying it or stop, and continue a session after a reset or call
 * that off. The first two answer with a flag, so finding nothing to retry isn't an error for the
 * page.
 */
import { isRecord } from '#common/json/read.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'

/** Requests about turns that failed or reached a usage limit. */
export const createTurnHandlers = ({ agent }: Pick<BackendServices, 'agent'>) =>
  ({
    retryTurnNow: checked([id], async (sessionId) => ({ retried: await isTaken(agent.retryTurnNow(sessionId)) })),
    keepRetryingTurn: checked([id], async (sessionId) => ({ armed: await isTaken(agent.keepRetryingTurn(sessionId)) })),
    stopTurnRetry: checked([id], (sessionId) => agent.stopTurnRetry(sessionId)),
    continueSessionAfterReset: checked([id], (sessionId) => agent.continueSessionAfterReset(sessionId)),
    cancelContinueAfterReset: checked([id], (sessionId) => agent.cancelContinueAfterReset(sessionId)),
  }) satisfies HandlerSet<'agent'>

/** Whether there was something to try again. */
async function isTaken(retry: Promise<unknown>): Promise<boolean> {
  try {
    // Without this await, a rejection would pass by the catch below.
    await retry
    return true
  } catch (err) {
    // Only this code becomes false, as in `{ retried: false }`; other failures go on to the
    // caller.
    if (isRecord(err) && err.code === 'turn_retry_unavailable') return false
    throw err
  }
}
