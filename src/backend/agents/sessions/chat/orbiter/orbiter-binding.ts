import type { OrbiterScope } from '#backend/storage/ledger/ledger-transaction.ts'
import type { OrbiterConversationStore } from '#backend/storage/ledger/orbiter-conversation.ts'
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import type { OrbiterConnection } from '#backend/terminals/orbiter-link/connection.ts'
import type { NativeHookLaunchStatus } from '#backend/agents/sessions/submissions/native-hook-launch.ts'
import type { SessionFailure } from '../session-callbacks.ts'
import type { AgentProcessLaunch } from '../session-launch.ts'

/** The Orbiter that hosts a session's agent, while this back end holds it. */
export interface OrbiterAgentBinding {
  /** Another one after each redial. */
  readonly connection: OrbiterConnection
  readonly db: OrbiterConversationStore
  readonly scope: OrbiterScope
  readonly record: OrbiterSessionRecord
  /** Its processes live in another PID namespace. */
  readonly foreignIncarnation: boolean
  /** Where the agent reaches the workspace tools, whichever back end serves them. */
  readonly mcpPort: number
  readonly mcpToken: string
  /** Brings MCP to agents that speak it only over pipes. */
  readonly mcpProxy?: { command: string; args: readonly string[] }
  /** The agent's MCP sessions outlive the back end that they were made with. */
  readonly mcpHandoverKeepsPairs: boolean
  setMcpUpstream(port: number | null): Promise<void>
  /** Lets go; the agent runs on. */
  detach(): Promise<void>
  /** Ends the Orbiter and its agent. */
  stop(): Promise<void>
  redial?(): Promise<void>
}

/** Opens the Orbiter of a session: the one that is there or, with a launch, a new one. */
export interface OrbiterAgentHost {
  open(request: OpenOrbiterAgent): Promise<OrbiterAgentBinding>
}

export interface OpenOrbiterAgent {
  sessionId: string
  adapterId: string
  launch?: AgentProcessLaunch
  /** Fails when the launch no longer holds; asked right before the process starts. */
  assertLaunchCurrent?: (launch: AgentProcessLaunch) => void
  recovery?: { version: number; state: unknown }
  onSpawnDisposition?(disposition: NativeHookLaunchStatus): void
}

/** What an agent did while it was being stopped. */
export interface HeldDuringStop {
  exit?: { code: number | null }
  disconnect?: Error
  promptError?: { error: SessionFailure; recovered: boolean }
}
