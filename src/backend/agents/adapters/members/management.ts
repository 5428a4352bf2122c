import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { Environment } from '../agent-adapter.ts'
import type { McpSupport } from '../mcp/mcp-support.ts'
import type { ProgramLaunch } from './terminal.ts'

/** Hooks, permission modes, MCP servers and catalogues. */
export interface ManagementMembers {
  /** Without it, no hook events are read for the agent. */
  hooks?: AgentHooks
  /** Without it, the agent has no modes that Orvane can set. */
  modeLevels?: ModeLevels
  mcp?: McpSupport
}

export interface AgentHooks {
  /** Undefined when the payload is no event that matters. */
  parseNativeHookPayload?: (payload: unknown) => unknown
  resolveProcessIdentity?: (
    launch: ProgramLaunch,
  ) => { originalLaunchProof: string; [member: string]: unknown } | undefined
  /** False when one process serves several sessions, so that a hook's process says nothing. */
  pidPerSession?: boolean
  /** False when the hooks never tell that the program waits. */
  reportsWaiting?: boolean
  heldResponses?: {
    planProposal?: { approveModes: readonly { optionId: string; modeId: string; onlyAfterMode?: string }[] }
    previewToolCall?: (call: {
      toolName: string
      toolInput: unknown
      cwd: string
    }) => { title: string; kind: string; locations?: unknown[] } | undefined
    settledInTranscript?: boolean
    programStatusEndsDialog?: boolean
  }
}

/** How free the agent is in each of its modes. */
export interface ModeLevels extends StrategyModeLevels {
  /** The option that carries the mode. */
  modeConfigOptionId?: string
  /** Options whose values are permission levels. A value ranks as the level that it grants in `launchAs`. */
  permissionOptions?: readonly string[]
  /** Whether the mode can be read while the agent runs. */
  liveModeObservable?: Partial<Record<SessionStrategy, boolean>>
  /** A session that must be restricted doesn't start when the agent lacks the mode. */
  refuseUnappliedRestriction?: boolean
  /** When the terminal program has levels of its own. */
  terminal?: StrategyModeLevels
}

export interface StrategyModeLevels {
  launchAs: Partial<Record<PermissionLevel, { modeId?: string; configOption?: { id: string; value: string } }>>
  /** By mode id. */
  modes: Readonly<Record<string, { rank: number; level?: PermissionLevel }>>
}
