import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'

const byName = (pairs: { name: string; value: string }[]) =>
  Object.fromEntries(pairs.map(({ name, value }) => [name, value]))

/** The library's own client, connected to a server as an agent is told of it. */
export async function connectMcpClient(server: McpServer): Promise<Client> {
  const client = new Client({ name: 'scripted-agent', version: '1.0.0' })
  if ('url' in server) {
    const { url, headers } = server as Extract<McpServer, { type: 'http' }>
    await client.connect(
      new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers: byName(headers) } }) as Transport,
    )
  } else {
    const { command, args, env } = server as Extract<McpServer, { command: string }>
    await client.connect(new StdioClientTransport({ command, args, env: byName(env) }))
  }
  return client
}
