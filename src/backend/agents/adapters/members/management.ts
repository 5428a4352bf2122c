import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { McpSupport } from '../mcp/mcp-support.ts'
import type { AgentHooks } from './hooks.ts'

/** What Orvane manages for an agent: hooks, permission modes and MCP servers. */
export interface ManagementMembers {
  /** Without it, no hook events are read for the agent. */
  hooks?: AgentHooks
  /** Without it, the agent has no modes that Orvane can set. */
  modeLevels?: ModeLevels
  /** How free the agent is where none of its modes tells. */
  fixedLevel?: PermissionLevel
  mcp?: McpSupport
}

/** How free the agent is in each of its modes. */
export interface ModeLevels extends StrategyModeLevels {
  /** The option that carries the mode. */
  modeConfigOptionId?: string
  /** Options whose values are permission levels. A value ranks as the level that it grants in `launchAs`. */
  permissionOptions?: readonly string[]
  /** Whether the mode can be read while the agent runs. */
  liveModeObservable?: Partial<Record<SessionStrategy, boolean>>
  /** A turn keeps the mode in which it began, whatever is picked meanwhile. */
  holdsForTurn?: boolean
  /** A session that must be restricted doesn't start when the agent lacks the mode. */
  refuseUnappliedRestriction?: boolean
  /** The levels of the terminal program, when they aren't those of the chat. */
  terminal?: StrategyModeLevels
}

export interface StrategyModeLevels {
  launchAs: Partial<Record<PermissionLevel, { modeId?: string; configOption?: { id: string; value: string } }>>
  /** The modes by their ids. */
  modes: Readonly<Record<string, { rank: number; level?: PermissionLevel }>>
}
