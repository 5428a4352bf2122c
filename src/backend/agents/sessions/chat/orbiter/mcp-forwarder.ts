import type { OrbiterAgentBinding } from '#backend/terminals/orbiter-host/orbiter-lifecycle.ts'
import type { ChatSession } from '../state.ts'

/**
 * An agent in an Orbiter keeps its MCP connections to a forwarder there. The back end points the forwarder at its own
 * workspace tools, and takes it off them before another back end takes over.
 */

export interface McpParking {
  callerId: string
  /** `held`: the agent's calls wait for the next back end. */
  outcome: 'refused' | 'held' | 'unconfirmed'
}

export async function parkMcpForDrain(session: ChatSession): Promise<McpParking | undefined> {
  const { mcpServer, orbiterBinding: binding, services, logger, id: sessionId } = session
  if (!mcpServer || !services.workspaceMcp) return undefined
  const callerId = services.workspaceMcp.callerId(sessionId)
  if (!binding?.mcpHandoverKeepsPairs || !canRepointMcp(session)) return { callerId, outcome: 'refused' }
  try {
    await binding.setMcpUpstream(null)
    return { callerId, outcome: 'held' }
  } catch (err) {
    logger.warn('parkMcpForDrain: setMcpUpstream failed', { sessionId, err })
    return { callerId, outcome: 'unconfirmed' }
  }
}

export async function resumeMcpAfterDrain(session: ChatSession): Promise<void> {
  const { mcpServer, orbiterBinding: binding, logger, id: sessionId } = session
  if (!mcpServer || !binding || !canRepointMcp(session)) return
  await binding
    .setMcpUpstream(mcpServer.port)
    .catch((err: unknown) => logger.warn('forwarder re-point after a drain failed', { sessionId, err }))
}

function canRepointMcp({ orbiterStopTask, orbiterAgentExited, transport }: ChatSession): boolean {
  return !orbiterStopTask && !orbiterAgentExited && transport.ledger?.live === true
}

/** Points the forwarder of an agent that runs on at this back end. Answers whether the forwarder stays parked. */
export async function pointReattachedMcpUpstream(
  session: ChatSession,
  binding: OrbiterAgentBinding,
  port: number,
): Promise<boolean> {
  const { id: sessionId, logger, services } = session
  const isParked = () => services.workspaceMcp?.isParkedForDrain(sessionId) === true
  const fields = { sessionId, sinceProcessStartMs: Math.floor(process.uptime() * 1000) }
  session.mcpKeptParked = false
  if (isParked()) {
    await binding.setMcpUpstream(null)
    // The drain may have ended meanwhile.
    if (isParked()) {
      session.mcpKeptParked = true
      logger.info('orbiter mcp forwarder kept parked for a drain', fields)
      return true
    }
  }
  await binding.setMcpUpstream(port)
  logger.info('orbiter mcp forwarder re-pointed', fields)
  return false
}

/** Lets the agent's calls through again, unless a hand-over to another back end has parked the forwarder anew. */
export function resumeMcpForwarding(session: ChatSession): void {
  const { workspaceMcp } = session.services
  if (!session.mcpKeptParked || !workspaceMcp || workspaceMcp.isParkedForDrain(session.id)) return
  session.mcpKeptParked = false
  workspaceMcp.resumeAfterDrain(session.id).catch((err: unknown) => {
    const fields = { sessionId: session.id, err }
    session.logger.warn('startup redial: forwarder re-point after a drain failed', fields)
  })
}
