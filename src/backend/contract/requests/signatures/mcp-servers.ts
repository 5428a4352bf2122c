import type { McpAuthStatus, McpCopy, McpListing, McpLogin, McpServerChange } from '#common/agents/mcp-servers.ts'
import type { McpServerAddress, McpServerSpec, McpTarget } from '#common/agents/mcp-servers.ts'
import type { McpToggle, McpToolListing } from '#common/agents/mcp-servers.ts'

/** The MCP servers in the configuration of agent programs. Reads answer null for an agent that has none to show. */
export interface McpServerSignatures {
  'agent.listMcpServers': (adapterId: string, cwd?: string | null, accountId?: string | null) => McpListing | null
  'agent.setMcpEnabled': (input: McpToggle) => void
  /** With `replace`, the server exists already, and keeps the fields that the definition leaves out. */
  'agent.addMcpServer': (
    input: McpServerAddress & ({ definition: McpServerSpec } | { definition: McpServerChange; replace: true }),
  ) => void
  'agent.copyMcpServer': (input: McpCopy) => void
  'agent.removeMcpServer': (ref: McpServerAddress) => void
  'agent.listMcpTools': (ref: McpServerAddress, force?: boolean) => McpToolListing | null
  'agent.listMcpAuthStatus': (ref: McpTarget, force?: boolean) => Record<string, McpAuthStatus> | null
  'agent.startMcpLogin': (input: McpServerAddress) => McpLogin
  'agent.submitMcpLoginCallback': (loginId: string, callbackUrl: string) => void
  'agent.approveMcpLoginConsent': (loginId: string) => void
  'agent.cancelMcpLogin': (loginId: string) => void
  'agent.logoutMcpServer': (ref: McpServerAddress) => void
}
