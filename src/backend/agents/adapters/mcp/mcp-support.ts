import type { Environment } from '../agent-adapter.ts'

export type McpScope = 'user' | 'project'

/** For whom an agent's MCP servers are listed or changed. */
export interface McpContext {
  cwd: string | null
  env: Environment
  orvanePreTrusts?: (folder: string) => boolean
}

/** How a server is reached. */
export type McpServerSpec =
  | { transport: 'stdio'; command: string; args: string[]; env: Environment }
  | { transport: 'http' | 'sse'; url: string; headers: Record<string, string> }

export interface McpServerRow {
  server: {
    name: string
    scope: McpScope
    enabled: boolean
    toggleable: boolean
    toggleLevel: string
    auth?: McpServerAuth
    offInAgentConfig?: true
    [member: string]: unknown
  }
  /** Absent when the configuration gives neither a command nor an address. */
  spec?: McpServerSpec
}

export interface McpServerAuth {
  canLogout?: boolean
  [member: string]: unknown
}

export interface McpServerRef {
  name: string
  scope: McpScope
}

/** The MCP servers that an agent program keeps in its own configuration, which stays the truth about them. */
export interface McpSupport {
  /** False: not for this folder and account. */
  available?: (context: McpContext) => boolean
  addScopes?: (context: McpContext) => McpScope[]
  list(context: McpContext): Promise<McpServerRow[]>
  add?: (context: McpContext, ref: McpServerRef, server: McpServerSpec) => Promise<void>
  remove?: (context: McpContext, ref: McpServerRef) => Promise<void>
  /** Which the agent can run. */
  transports?: readonly McpServerSpec['transport'][]
  setEnabled?: (context: McpContext, ref: McpServerRef, enabled: boolean) => Promise<void>
  setToolEnabled?: (context: McpContext, ref: McpServerRef, tool: string, enabled: boolean) => Promise<void>
  disabledTools?: (context: McpContext, ref: McpServerRef) => Promise<'all' | string[]>
  toolKey?: (tool: string) => string
  /** What is written for one project counts for all. */
  projectWritesShared?: boolean
  /** `logoutArgs` for programs that sign servers out. */
  auth?: { logoutArgs?(name: string): string[]; [member: string]: unknown }
  /** Switches that Orvane sets for its own sessions only. */
  launchState?: { liveApply?: boolean; forceOn?: boolean; tools?: boolean }
  overlay?: (switches: McpSwitches, strategy: string, context: McpContext) => { args?: string[]; env?: Environment }
}

export interface McpSwitches {
  serversOff: string[]
  serversOn: string[]
  toolsOff: { server: string; tool: string }[]
}
