import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'

/** The MCP servers that a launch brings, beside the workspace's own. */
export interface LaunchMcp {
  serversFor(adapter: AgentAdapter, launch: { isProbe: boolean; env: Environment }): McpServer[]
  /** The agent's managed configuration that forbids added servers, if there is one. */
  suppression(adapter: AgentAdapter, env: Environment): { managedMcpPath: string } | undefined
  /** Ends the sign-ins to MCP servers that are under way. */
  cancelLogins(): void
}

export const noLaunchMcp: LaunchMcp = {
  serversFor: () => [],
  suppression: () => undefined,
  cancelLogins: () => {},
}
