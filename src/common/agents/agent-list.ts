import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { ModelCatalog } from './capabilities.ts'

/** An agent as pages list it. */
export interface AgentListEntry {
  id: string
  name: string
  enabled: boolean
  /** The agent's program was found on this computer. */
  installed: boolean
  /** The login shell hasn't told yet where programs are: this one may well be there. */
  isSought?: true
  /** The agent's program is being installed now, whoever asked for that. */
  installing?: true
  /** The ways to install it that can run on this computer, the best first. Absent when it has none on this system. */
  installers?: { id: string; command: string }[]
  /** No program of this agent can run, for want of Node.js and its `npm`. */
  needsNode?: true
  /** Absent for agents that only chat. */
  terminal?: TerminalSupport
  supportsMultiAccount: boolean
  supportsSharedHistory: boolean
  /** Accounts that share the program's history work in its own folder. */
  sharesHistoryInPlace?: boolean
  /** The folder of its settings and conversations can be another one. */
  hasMovableHome?: boolean
  supportsUsage: boolean
  /** The agent can go back to an earlier prompt of a conversation. */
  supportsRewind: boolean
  /** The agent passes on what a person writes to one of its subagents. */
  supportsSubagentMessages?: boolean
  planReview?: unknown
  /** How free it is in each of its modes, by mode id. Absent where nobody knows. */
  modeLevels?: Record<SessionStrategy, Record<string, PermissionLevel>>
  /** The level of permission of an agent whose modes don't tell it. */
  fixedLevel?: PermissionLevel
}

/** What the installed version of an agent's program can do in a terminal. */
export interface TerminalSupport {
  command: string
  strategies: SessionStrategy[]
  defaultStrategy: SessionStrategy
  resume: boolean
  fork: boolean
  pinSessionId: boolean
  /** How the program's state is known: by the hooks that it runs, or by its silence. */
  statusSource: 'hooks' | 'quiescence'
  reportsWaiting?: false
  liveTranscript?: true
  /** What can be changed while the program runs and is followed. */
  livePicks: { mode: boolean }
  pickers: { model: boolean; mode: boolean; config: boolean }
  freshLaunchPickers?: { model?: boolean; mode?: boolean }
  configOptionIds?: readonly string[]
  catalog?: Partial<ModelCatalog>
  knownDefaults: { model: boolean; mode: boolean; config: boolean }
  initialPrompt?: string
  workspaceMcp?: string
  [member: string]: unknown
}
