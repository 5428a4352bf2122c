import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { artifactsOptionId } from '../agent/capabilities-snapshot.ts'
import type { ChatSession } from '../state.ts'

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

/** Whether the agent may publish artifacts is settled when it starts. */
export function decideArtifacts(
  session: ChatSession,
  { configOverrides, launchConfigOverrides }: LaunchOverrides,
): void {
  session.artifactsOn = (launchConfigOverrides?.[artifactsOptionId] ?? configOverrides?.[artifactsOptionId]) === true
}

/** Lets the agent take changed MCP servers while it runs. False when it can't, and the caller has to start it anew. */
export function reapplyMcp(_session: ChatSession, _fallback: () => void): boolean {
  return false
}
