import { rebuildLaunchEnv } from '../agent/agent-launch.ts'
import type { ChatSession } from '../state.ts'

/** Reads the limits of agents that only write them down. Nothing waits for it. */
export function observeTurnRateLimits(session: ChatSession): void {
  const { initializedAdapter, services, adapterId, accountId, acpSessionId, logger } = session
  const read = initializedAdapter.readTurnRateLimits
  if (!read || acpSessionId === undefined) return
  const observe = async () => {
    const windows = await read({ env: rebuildLaunchEnv(session), acpSessionId })
    if (windows.length > 0) services.quotaHolds.ingestObservedRateLimits(adapterId, accountId, windows)
  }
  observe().catch((err: unknown) => logger.debug('rate limits of the turn not read', { err }))
}
