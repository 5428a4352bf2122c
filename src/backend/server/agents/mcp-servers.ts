/*
 * Builds the service for the MCP servers of agents from the database, the logger and the agent
 * launching, which supplies the logins and the targets; events and the change callback pass
 * through as the caller gave them.
 */
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import { createAgentMcpService, type AgentMcpOptions } from '#backend/agents/launch/mcp/mcp-service.ts'
import { createMcpTargets, type McpTargetOptions } from '#backend/agents/launch/mcp/targets.ts'
import type { ServiceContext } from '../services.ts'

export function createMcpServers(
  { db, logger }: Pick<ServiceContext, 'db' | 'logger'>,
  {
    launching,
    mayRunCodeOf,
    ...neighbours
  }: { launching: AgentLaunching } & Pick<McpTargetOptions, 'mayRunCodeOf'> &
    Pick<AgentMcpOptions, 'events' | 'onMcpChanged'>,
) {
  return createAgentMcpService({
    ...neighbours,
    db,
    logger: logger.child('mcp-servers'),
    logins: launching.mcpLogins,
    targets: createMcpTargets({ launching, mayRunCodeOf }),
  })
}
