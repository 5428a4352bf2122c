import type { AgentAdapter } from './agent-adapter.ts'
import type { PreparedLaunch } from './members/acp-launch.ts'

/** The adapter as its installed version works in a terminal. Read terminal members from no other. */
export function gateTerminalMembers(adapter: AgentAdapter, version: string | null): AgentAdapter {
  return { ...adapter, ...adapter.terminalVersionGate?.(version) }
}

/** The adapter for one launch, with what `prepareLaunch` found. */
export function withLaunchConfig(adapter: AgentAdapter, { config }: Pick<PreparedLaunch, 'config'>): AgentAdapter {
  return { ...adapter, ...config }
}
