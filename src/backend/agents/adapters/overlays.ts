import type { AgentAdapter } from './agent-adapter.ts'
import type { PreparedLaunch } from './members/acp-launch.ts'

/** The adapter with the terminal members of the installed version. Read terminal members from no other. */
export function gateTerminalMembers(adapter: AgentAdapter, version: string | null): AgentAdapter {
  return { ...adapter, ...adapter.terminalVersionGate?.(version) }
}

/** The adapter with the members that `prepareLaunch` found for one launch. */
export function withLaunchConfig(adapter: AgentAdapter, { config }: Pick<PreparedLaunch, 'config'>): AgentAdapter {
  return { ...adapter, ...config }
}
