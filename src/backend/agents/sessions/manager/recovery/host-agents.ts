import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import type { ManagerContext } from '../manager-context.ts'

/**
 * Whether no agent can still run that a dead Orbiter had started outside of the sandbox. Looking there is slow, so it is
 * done again only after a while, unless somebody waits for the answer.
 */
export async function isHostAgentGone(
  { limits, logger, memory, orbiters }: ManagerContext,
  record: OrbiterSessionRecord,
  { immediate = false }: { immediate?: boolean } = {},
): Promise<boolean> {
  const { sessionId } = record
  if (!record.hostBridge || isStopped(record)) return true
  if (!orbiters || (!immediate && !isHostAgentCheckDue({ memory }, sessionId))) return false
  try {
    await orbiters.requireHostAgentEnded(record)
    memory.hostAgentChecks.delete(sessionId)
    return true
  } catch (err) {
    memory.hostAgentChecks.set(sessionId, Date.now() + limits.identityRecheckMs)
    logger.debug('a host agent left by a dead orbiter is not proven gone', { sessionId, err })
    return false
  }
}

export const isHostAgentCheckDue = ({ memory }: Pick<ManagerContext, 'memory'>, id: string) =>
  (memory.hostAgentChecks.get(id) ?? 0) <= Date.now()
