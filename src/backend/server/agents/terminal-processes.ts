/*
 * Keeps a database row for each agent process that runs in a terminal, from its spawn to its end.
 * The set of live pids ties the two callbacks together: a spawn adds the pid and starts a probe of
 * the process, and the end takes the pid out again. A terminal without an agent session is
 * ignored.
 */
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { LocalTerminalProcesses } from '#backend/terminals/service/local-terminals.ts'

/** Notes each agent whose terminal is a child of the back end, so that a shutdown can end it. */
export function trackTerminalAgentProcesses(db: AppDatabase, logger: ScopedLogger): LocalTerminalProcesses {
  const running = new Set<number>()

  async function record(sessionId: string, terminalId: string, pid: number) {
    const startedAt = new Date().toISOString()
    const probe = await probeProcessIdentity(pid)
    // The process may have ended or the database closed during the probe. A row written then would
    // stay, since onTerminated has already run for this pid.
    const adapterId = running.has(pid) && !db.isClosed() && db.getSessionMetadata(sessionId)?.adapterId
    if (!adapterId) return
    const startIdentity = probe.status === 'found' ? probe.identity.startIdentity : null
    db.recordRunningProcess({ pid, orvanePid: process.pid, sessionId, adapterId, terminalId, startedAt, startIdentity })
  }

  return {
    onSpawned({ id, agentSessionId: sessionId }, pid) {
      if (sessionId === undefined) return
      running.add(pid)
      record(sessionId, id, pid).catch((err: unknown) =>
        logger.warn('the record of a running agent was not kept', { sessionId, pid, err }),
      )
    },
    onTerminated(pid) {
      if (running.delete(pid) && !db.isClosed()) db.deleteRunningProcess(pid)
    },
  }
}
