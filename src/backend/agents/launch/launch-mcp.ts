import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { McpContext, McpOverlay } from '#backend/agents/adapters/mcp/mcp-support.ts'
import type { McpSwitchStore } from '#backend/storage/tables/mcp-switches.ts'
import { readStoredSwitches } from './mcp/session-switches.ts'

/** What a launch has to know of the agent's own MCP servers. */
export interface LaunchMcp {
  /**
   * The MCP settings that make the switches hold: the session's own, and beneath them those stored for its account and
   * folder.
   */
  overlayFor(adapter: AgentAdapter, strategy: SessionStrategy, launch: McpLaunch): McpOverlay
  /** The agent's managed configuration that forbids added servers, if there is one. */
  suppression(adapter: AgentAdapter, env: Environment): { managedMcpPath: string } | undefined
}

export interface McpLaunch extends McpContext {
  accountId: string | null
  sessionSwitches: Readonly<Record<string, boolean>> | undefined
}

export function createLaunchMcp(db: McpSwitchStore): LaunchMcp {
  return {
    overlayFor({ id: adapterId, mcp }, strategy, { accountId, sessionSwitches, ...context }) {
      if (!mcp?.overlay) return {}
      const { servers, toolsOff } = readStoredSwitches(db, { adapterId, accountId, cwd: context.cwd })
      const switches = Object.entries({ ...servers, ...sessionSwitches })
      const named = (isOn: boolean) => switches.flatMap(([name, value]) => (value === isOn ? name : []))
      return mcp.overlay({ serversOff: named(false), serversOn: named(true), toolsOff }, strategy, context) ?? {}
    },
    suppression({ mcp }, env) {
      const managedMcpPath = mcp?.managedConfigPath?.(env)
      return managedMcpPath === undefined ? undefined : { managedMcpPath }
    },
  }
}
