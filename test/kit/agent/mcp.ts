import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'

const servers = new Map<string, { server: McpServer; client?: Promise<Client> }>()

export function noteMcpServers(conversationId: string, [server]: McpServer[]): void {
  if (server) servers.set(conversationId, { server })
}

/**
 * Calls a tool of an MCP server. As real agents do, it connects once and keeps its session of the protocol whatever
 * becomes of the server.
 */
export async function callMcpTool(
  conversationId: string,
  name: string,
  args: Record<string, unknown>,
  signal: AbortSignal,
) {
  const known = servers.get(conversationId)
  if (!known) return { text: 'The client named no MCP server.', isError: true }
  const client = await (known.client ??= connect(known.server))
  const { content, isError } = await client.callTool({ name, arguments: args }, undefined, { signal, timeout: 600_000 })
  return { text: (content as { text?: string }[]).map(({ text = '' }) => text).join(''), isError: isError === true }
}

async function connect(server: McpServer): Promise<Client> {
  // Most tests call no tool, and the library takes longer to load than all the rest of this program.
  const { connectMcpClient } = await import('../mcp-client.ts')
  return connectMcpClient(server)
}
