import { CodedError } from '#common/server/coded-error.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AcpLaunchMembers } from './members/acp-launch.ts'
import type { CatalogueMembers } from './members/catalogue.ts'
import type { ChatMembers } from './members/chat.ts'
import type { HistoryMembers } from './members/history.ts'
import type { InstallMembers } from './members/install.ts'
import type { ManagementMembers } from './members/management.ts'
import type { SignInMembers } from './members/sign-in.ts'
import type { TerminalMembers } from './members/terminal.ts'
import type { UsageMembers } from './members/usage.ts'

/** A built-in agent's own name, such as `codex`, or `custom:` and the id of an agent that the user added. */
export type AgentAdapterId = string

/** Variable name to value. */
export type Environment = Record<string, string>

/**
 * All that Orvane knows of one agent program. Nothing else branches on which agent it is: a service asks the
 * descriptor, and every member that is absent has a meaning, told where the member is declared.
 *
 * To add something that only some agents do, add an optional member to the file of its subject in `members/`.
 * Functions keep nothing between calls; what an adapter caches lives in its module, and `disposeHistory` releases it.
 */
export interface AgentAdapter
  extends
    AcpLaunchMembers,
    CatalogueMembers,
    ChatMembers,
    SignInMembers,
    InstallMembers,
    UsageMembers,
    HistoryMembers,
    TerminalMembers,
    ManagementMembers {
  readonly id: AgentAdapterId
  /** The agent's name as users read it. */
  readonly name: string
  /** The strategy that is set for the agent now. */
  getStrategy?: () => SessionStrategy
  /** Stores whether the agent runs as a chat or in a terminal. Present when it can do both. */
  setStrategy?: (strategy: SessionStrategy) => void
  defaultStrategy?: SessionStrategy
}

/** The adapters in the order in which every list of agents shows them. */
export type AdapterMap = ReadonlyMap<AgentAdapterId, AgentAdapter>

/**
 * How services reach the descriptors. Call it at each use and keep no copy: what the user changes about the custom
 * agents is there on the next call.
 */
export type GetAdapterMap = () => AdapterMap

/** The adapter for callers that cannot go on without the agent: fails when there is none. */
export function requireAdapter(adapters: AdapterMap, id: AgentAdapterId): AgentAdapter {
  const adapter = adapters.get(id)
  if (!adapter) throw new CodedError('unknown_adapter', `Unknown adapter: ${id}`, { kind: 'not-found' })
  return adapter
}
