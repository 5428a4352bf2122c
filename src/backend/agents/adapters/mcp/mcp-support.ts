import type {
  McpAuthStatus,
  McpScope,
  McpServer,
  McpServerChange,
  McpServerRef,
  McpServerSpec,
  McpToggleLevel,
  McpTransport,
} from '#common/agents/mcp-servers.ts'
import type { JsonRecord } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { Environment } from '../agent-adapter.ts'

/** The folder and the account for which an agent's MCP servers are listed or changed. */
export interface McpContext {
  cwd: string | null
  env: Environment
  /** The environment of the program's own login, when `env` is a named account's. */
  normalEnv?: Environment
  /** Whether Orvane would tell the program to trust a folder. */
  orvanePreTrusts?: (folder: string) => boolean
}

export interface McpServerRow {
  server: McpServer
  /** Absent when the configuration gives neither a command nor an address. */
  spec?: McpServerSpec
}

/** The MCP servers that an agent program keeps in its own configuration, which stays the truth about them. */
export interface McpSupport {
  /** Whether the agent has MCP settings for this folder and account. */
  available?: (context: McpContext) => boolean
  addScopes?: (context: McpContext) => McpScope[]
  list(context: McpContext): Promise<McpServerRow[]>
  /** Fails with `serverExists`. */
  add?: (context: McpContext, ref: McpServerRef, server: McpServerSpec) => Promise<void>
  /** Changes a server, and leaves all else that the configuration says of it. Fails with `noSuchServer`. */
  change?: (context: McpContext, ref: McpServerRef, change: McpServerChange) => Promise<void>
  /** Fails with `noSuchServer`. */
  remove?: (context: McpContext, ref: McpServerRef) => Promise<void>
  /** The transports that the agent can run; without it, all. */
  transports?: readonly McpTransport[]
  setEnabled?: (context: McpContext, ref: McpServerRef, enabled: boolean) => Promise<void>
  /** `tool` is the tool's name as `toolKey` makes it. */
  setToolEnabled?: (context: McpContext, ref: McpServerRef, tool: string, enabled: boolean) => Promise<void>
  /** The keys of the tools that the agent's own settings block. */
  disabledTools?: (context: McpContext, ref: McpServerRef) => Promise<'all' | string[]>
  /** The name under which the agent's settings know a tool. */
  toolKey?: (tool: string) => string
  /** A server that is written for one project counts for all. */
  projectWritesShared?: boolean
  auth?: McpAuthSupport
  /** What Orvane can switch for its own sessions, through `overlay`. */
  launchState?: { liveApply?: boolean; forceOn?: boolean; tools?: boolean }
  /** What a launch needs so that the switches hold; null for nothing. */
  overlay?: (switches: McpSwitches, strategy: SessionStrategy, context?: McpContext) => McpOverlay | null
  /** The file of an administrator that forbids servers beside its own, if there is one. */
  managedConfigPath?: (env: Environment) => string | undefined
}

/** The program's own commands for signing in to servers. The names that reach them obey `isSafeServerName`. */
export interface McpAuthSupport {
  /** The program that has these commands, when it is not the agent's terminal program. */
  program?: string
  /** Arguments that are appended to every command. */
  extraArgs?: (context: McpContext) => string[]
  /** Asks for the sign-in states: one command for all servers, or one for each. */
  status:
    | { per: 'context'; args: readonly string[]; parse(output: string): Record<string, McpAuthStatus> }
    | { per: 'server'; args(name: string): string[]; parse(output: string, name: string): McpAuthStatus }
  /**
   * Arguments of the sign-in, which runs in a pseudo-terminal. It prints the address to sign in at, and ends when the
   * sign-in is done.
   */
  loginArgs(name: string): string[]
  /** A question that the sign-in may ask first, and what is typed once the person agrees. */
  consent?: { question: RegExp; answer: string }
  /** The sign-in takes the address that the browser ended on as a typed line, and doesn't listen for it. */
  readsCallback?: boolean
  logoutArgs?: (name: string) => string[]
}

export interface McpSwitches {
  serversOff: string[]
  serversOn: string[]
  toolsOff: { server: string; tool: string }[]
}

export interface McpOverlay {
  /** Arguments that are appended to the program's own. */
  args?: string[]
  /** Answers the whole environment to launch with. */
  env?: (env: Environment) => Environment
  /** The `settings` of `acpSessionMeta` and `terminalSettingsArgs`. */
  settings?: JsonRecord
}

/** A server's settings after a change. */
export function changedSpec(spec: McpServerSpec | undefined, change: McpServerChange): McpServerSpec {
  const isKept = spec && (spec.transport === 'stdio') === (change.transport === 'stdio')
  const base = change.transport === 'stdio' ? { command: '', args: [], env: {} } : { url: '', headers: {} }
  return { ...base, ...(isKept && spec), ...change } as McpServerSpec
}

export const toggleLevelOf = ({ cwd }: McpContext): McpToggleLevel => (cwd === null ? 'global' : 'project')

export const serverExists = (name: string) =>
  new CodedError('mcp_server_exists', `An MCP server named "${name}" already exists`, { kind: 'conflict' })

export const noSuchServer = (name: string) =>
  new CodedError('mcp_server_not_found', `There is no MCP server named "${name}"`, { kind: 'not-found' })
