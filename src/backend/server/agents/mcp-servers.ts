import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import { createAgentMcpService, type AgentMcpOptions } from '#backend/agents/launch/mcp/mcp-service.ts'
import { createMcpTargets } from '#backend/agents/launch/mcp/targets.ts'
import { createTrustTest } from '#backend/repos/library/trust.ts'
import type { ServiceContext } from '../services.ts'

export function createMcpServers(
  { db, logger }: Pick<ServiceContext, 'db' | 'logger'>,
  { launching, ...neighbours }: { launching: AgentLaunching } & Pick<AgentMcpOptions, 'events' | 'onMcpChanged'>,
) {
  return createAgentMcpService({
    ...neighbours,
    db,
    logger: logger.child('mcp-servers'),
    logins: launching.mcpLogins,
    targets: createMcpTargets({ launching, isFolderTrusted: createTrustTest(db).isPathTrusted }),
  })
}
