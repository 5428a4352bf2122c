import { probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { ChatSession } from '../state.ts'
import type { AgentProcess } from './agent-process.ts'

/** Keeps an agent that runs as a child on record until it exits, so that a shutdown or the next start can end it. */
export async function trackRunningProcess(session: ChatSession, agent: AgentProcess): Promise<void> {
  const { id: sessionId, adapterId, logger, services } = session
  const { database } = services
  const { pid } = agent
  try {
    const probe = await probeProcessIdentity(pid)
    if (probe.status === 'found') session.reportedAgentProcess = probe.identity
    if (agent.hasExited || database.isClosed()) return
    const startIdentity = probe.status === 'found' ? probe.identity.startIdentity : null
    const startedAt = new Date(agent.startedAt).toISOString()
    database.recordRunningProcess({ pid, orvanePid: process.pid, sessionId, adapterId, startedAt, startIdentity })
    await agent.exited
    if (!database.isClosed()) database.deleteRunningProcess(pid)
  } catch (err) {
    logger.warn('the record of a running agent was not kept', { sessionId, pid, err })
  }
}
