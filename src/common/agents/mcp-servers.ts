/** The MCP servers that agent programs keep in their own configuration, as pages see them. */

export type McpScope = 'user' | 'project'

/** Whether a switch counts in every folder or in one. */
export type McpToggleLevel = 'global' | 'project'

/** How a server is reached. It may hold secrets, so pages send one but never get one. */
export type McpServerSpec =
  | { transport: 'stdio'; command: string; args: string[]; env: Record<string, string> }
  | { transport: 'http' | 'sse'; url: string; headers: Record<string, string> }

export type McpTransport = McpServerSpec['transport']

/** What is new about a server. What is left out stays as it is, as far as the transport has it. */
export type McpServerChange =
  | ({ transport: 'stdio' } & Partial<Extract<McpServerSpec, { transport: 'stdio' }>>)
  | ({ transport: 'http' | 'sse' } & Partial<Extract<McpServerSpec, { transport: 'http' | 'sse' }>>)

/** Names come from cloned repositories too, and reach command lines. */
export const isSafeServerName = (name: string): boolean => /^[\w.][\w.-]{0,63}$/.test(name)

export interface McpServer {
  name: string
  scope: McpScope
  enabled: boolean
  toggleable: boolean
  toggleLevel: McpToggleLevel
  /** Present for a server that can be signed in to. */
  auth?: McpServerAuth
  /** The agent's own configuration has it off, and no switch of a session can turn it on. */
  offInAgentConfig?: true
  /** The server comes with something else, such as a plugin, and can't be removed by itself. */
  readOnly?: true
}

export interface McpServerAuth {
  canLogout?: boolean
}

export interface McpListing {
  /** `transport` is null when the configuration gives neither a command nor an address. */
  servers: (McpServer & { transport: McpTransport | null })[]
  addScopes: McpScope[]
  addTransports: readonly McpTransport[]
  /** Running sessions take a switch without a restart. */
  appliesLive: boolean
  /** Servers can be switched for Orvane's sessions alone. */
  sessionSwitches: boolean
  /** Single tools of a server can be switched, too, or the agent's own configuration has a switch for them. */
  toolSwitches: boolean
  readError?: string
}

/** Whose servers are meant: `cwd` is null for no project, `accountId` for the program's own login. */
export interface McpTarget {
  adapterId: string
  cwd: string | null
  accountId?: string | null
}

export interface McpServerRef {
  name: string
  scope: McpScope
}

export type McpServerAddress = McpTarget & McpServerRef

export interface McpToggle extends McpTarget {
  name: string
  scope?: McpScope
  level: McpToggleLevel
  enabled: boolean
  /** Switches this tool, not the server. */
  tool?: string
}

export interface McpCopy {
  from: McpServerAddress
  /** Where the copy goes. Without a name, it keeps the original's. */
  to: McpTarget & { scope: McpScope; name?: string }
}

export interface McpToolListing {
  /** The server answered. */
  probed: boolean
  tools: { name: string; description: string | null; enabled: boolean }[]
  error?: string
  needsAuth?: true
}

export type McpAuthStatus = 'signed-in' | 'signed-out' | 'not-needed' | 'unknown'

/** A sign-in to one server, which the agent program carries out. */
export interface McpLogin extends Required<McpServerAddress> {
  loginId: string
  /** `consent`: the program asks whether to go on. `waiting`: the person signs in at `url`. */
  phase: 'starting' | 'consent' | 'waiting' | 'succeeded' | 'failed' | 'cancelled'
  url?: string
  /** The program's question, or why it failed. */
  message?: string
}
