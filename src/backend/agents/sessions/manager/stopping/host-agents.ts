import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import type { ManagerGround } from '../manager-ground.ts'

/** Agents that an Orbiter had started outside of the sandbox. Looking there is slow, so each look is remembered. */
export interface HostAgents {
  /**
   * Whether no such agent of a dead Orbiter can still run. `immediate`: somebody waits, so it looks before that is due.
   */
  isGone(record: OrbiterSessionRecord, options?: { immediate?: boolean }): Promise<boolean>
  isCheckDue(sessionId: string): boolean
  /** When the next look at any of them is due, in milliseconds; infinite when none is. */
  nextCheckAt(): number
  forget(sessionId: string): void
}

export function createHostAgents({
  logger,
  orbiters,
  states,
  times,
}: Pick<ManagerGround, 'logger' | 'orbiters' | 'states' | 'times'>): HostAgents {
  const nextChecks = states.field<number>('nextChecks')
  const isCheckDue = (sessionId: string) => (nextChecks.get(sessionId) ?? 0) <= Date.now()

  return {
    async isGone(record, { immediate = false } = {}) {
      const { sessionId } = record
      if (!record.hostBridge || isStopped(record)) return true
      if (!orbiters || (!immediate && !isCheckDue(sessionId))) return false
      try {
        await orbiters.requireHostAgentEnded(record)
        nextChecks.delete(sessionId)
        return true
      } catch (err) {
        nextChecks.set(sessionId, Date.now() + times.identityRecheckMs)
        logger.debug('a host agent left by a dead orbiter is not proven gone', { sessionId, err })
        return false
      }
    },
    isCheckDue,
    nextCheckAt: () => Math.min(...[...nextChecks].map(([, dueAt]) => dueAt)),
    forget: (sessionId) => void nextChecks.delete(sessionId),
  }
}
