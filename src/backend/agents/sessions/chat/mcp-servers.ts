import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import type { ChatSession } from './state.ts'

/** The MCP servers that the agent is given, the workspace's own first. */
export function getMcpServers(session: ChatSession): McpServer[] {
  const { initializedAdapter: adapter, services, ephemeralProbe, launchEnv } = session
  return [
    ...(adapter.additionalMcpServers?.(session.worktreePath) ?? []),
    ...services.launchMcp.serversFor(adapter, { isProbe: ephemeralProbe, env: launchEnv }),
  ]
}

/** Goes with every request that opens a conversation. */
export function getSessionMeta(_session: ChatSession, _extraText?: string): Record<string, unknown> {
  return {}
}
