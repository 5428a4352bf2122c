import { createServer, type AddressInfo } from 'node:net'
import type { AgentTokens } from './agent-tokens.ts'
import { Upstream } from './upstream.ts'

/** The agent's own way to the workspace tools: its port stays while back ends come and go. */
export interface McpForwarder {
  readonly port: number
  /** Where the back end takes MCP requests; null holds them until the next one is there. */
  setUpstream(port: number | null): void
}

export async function openMcpForwarder(tokens: AgentTokens): Promise<McpForwarder> {
  const upstream = new Upstream()
  // Most Orbiters never see an MCP request, and the memory for HTTP is not little.
  let http: ReturnType<typeof openHttp> | undefined
  const openHttp = async () => (await import('./forward-requests.ts')).createForwardingServer(upstream, tokens)

  const listener = createServer({ pauseOnConnect: true }, async (socket) => {
    const server = await (http ??= openHttp())
    server.emit('connection', socket)
    socket.resume()
  })
  await new Promise<void>((resolve, reject) => listener.once('error', reject).listen(0, '127.0.0.1', resolve))
  return {
    port: (listener.address() as AddressInfo).port,
    setUpstream: (port) => upstream.set(port),
  }
}
