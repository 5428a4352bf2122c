import { killProcessTreeByPid } from '#backend/foundation/processes/kill.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import type { ManagerGround } from '../manager-ground.ts'

const lookAgainMs = 20
const mostLooks = 100

/** Kills an Orbiter that doesn't end when it is asked to. Signals only processes that are proven to be its own. */
export async function killOrbiter(
  { logger, orbiters }: Pick<ManagerGround, 'logger' | 'orbiters'>,
  record: OrbiterSessionRecord | undefined,
): Promise<void> {
  if (!record || !orbiters) return
  const { sessionId } = record
  if (orbiters.isForeignIncarnation(record)) {
    logger.warn('orbiter from another PID namespace left to its own detached timeout', { sessionId })
    return
  }
  let isReadable = false
  const kill = async (process: OrbiterSessionRecord['agent']) => {
    if (!process) return
    try {
      const liveness = await orbiters.identityLiveness(process)
      if (process === record.orbiter) isReadable = liveness !== 'unknown'
      if (liveness !== 'alive') return
      killProcessTreeByPid(process.pid, 'SIGKILL')
      // On a busy machine even a killed process takes its time to end.
      for (let looks = 0; looks < mostLooks; looks++) {
        await sleep(lookAgainMs)
        if ((await orbiters.identityLiveness(process)) !== 'alive') return
      }
    } catch (err) {
      logger.warn('direct orbiter kill fallback failed', { sessionId, pid: process.pid, err })
    }
  }
  // The agent first: whoever sees the Orbiter gone asks at once whether it left its agent behind.
  await kill(record.agent)
  await kill(record.orbiter)
  if (!isReadable || !record.hostBridge || record.hostBridge.kind === 'unscoped') return
  try {
    orbiters.stopHostScopeNoWait(record)
  } catch (err) {
    logger.warn('host scope stop after a failed orbiter stop failed', { sessionId, err })
  }
}
