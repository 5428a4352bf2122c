import { isRecord } from '#common/json/read.ts'
import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { requireText } from '#backend/server/handlers/request-checks.ts'

/** Turns that failed or met a usage limit, and what becomes of them. */
export const createTurnHandlers = ({ agent }: Pick<BackendServices, 'agent'>) =>
  ({
    retryTurnNow: async (sessionId) => ({
      retried: await isTaken(agent.retryTurnNow(requireText(sessionId, 'sessionId'))),
    }),
    keepRetryingTurn: async (sessionId) => ({
      armed: await isTaken(agent.keepRetryingTurn(requireText(sessionId, 'sessionId'))),
    }),
    stopTurnRetry: (sessionId) => agent.stopTurnRetry(requireText(sessionId, 'sessionId')),
    continueSessionAfterReset: (sessionId) => agent.continueSessionAfterReset(requireText(sessionId, 'sessionId')),
    cancelContinueAfterReset: (sessionId) => agent.cancelContinueAfterReset(requireText(sessionId, 'sessionId')),
  }) satisfies HandlerSet<'agent'>

/** False when there is nothing to try again. */
async function isTaken(retry: Promise<unknown>): Promise<boolean> {
  try {
    await retry
    return true
  } catch (err) {
    if (isRecord(err) && err.code === 'turn_retry_unavailable') return false
    throw err
  }
}
