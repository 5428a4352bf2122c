import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { WebStandardStreamableHTTPServerTransport as Transport } from '@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js'
import { DEFAULT_NEGOTIATED_PROTOCOL_VERSION } from '@modelcontextprotocol/sdk/types.js'
import { parseJson } from '#common/json/read.ts'
import { probeMcpServer } from './probe.ts'

/**
 * Serves MCP over HTTP to one agent, which may hold several sessions of the protocol: its sub-agents open their own.
 */
export interface McpEndpoint {
  handle(request: IncomingMessage, response: ServerResponse): Promise<void>
  close(): void
}

/**
 * The most protocol sessions that are kept at once. Agents leave them without a word, so the one that was unused for
 * longest is closed; it is taken up again should the agent come back.
 */
const maxTransports = 32
const maxBodyBytes = 32 * 1024 * 1024

export function createMcpEndpoint(createServer: () => Server): McpEndpoint {
  const transports = new Map<string, Promise<Transport>>()
  const dropped = new WeakSet<Transport>()
  /** The protocol sessions of calls that are not answered yet. */
  const asking = new Map<ServerResponse, string>()

  async function connect(id: string): Promise<Transport> {
    const transport = new Transport({ sessionIdGenerator: () => id, onsessionclosed: () => void transports.delete(id) })
    await createServer().connect(transport)
    return transport
  }

  /** Takes up a protocol session that an earlier back end began, when the agent still sends its id. */
  async function takeUp(id: string, protocolVersion: string): Promise<Transport> {
    const transport = await connect(id)
    await probeMcpServer(transport, protocolVersion)
    return transport
  }

  function transportFor({ headers }: IncomingMessage): Promise<Transport> {
    const given = headers['mcp-session-id']?.toString()
    const id = given ?? randomUUID()
    const version = headers['mcp-protocol-version']?.toString() ?? DEFAULT_NEGOTIATED_PROTOCOL_VERSION
    const transport = transports.get(id) ?? (given ? takeUp(id, version) : connect(id))
    transports.delete(id)
    transports.set(id, transport)
    transport.catch(() => transports.delete(id))
    if (transports.size > maxTransports) {
      const needed = new Set([id, ...asking.values()])
      const resting = transports.keys().find((each) => !needed.has(each))
      if (resting) drop(resting)
    }
    return transport
  }

  function drop(id: string): void {
    // A transport that never opened has nothing to close.
    transports.get(id)?.then(
      (transport) => {
        dropped.add(transport)
        return transport.close()
      },
      () => {},
    )
    transports.delete(id)
  }

  return {
    async handle(request, response) {
      const session = request.headers['mcp-session-id']?.toString()
      // A standing stream is opened anew, but an answer comes only once.
      if (session && request.method === 'POST') {
        asking.set(response, session)
        response.once('close', () => asking.delete(response))
      }
      const body = request.method === 'POST' ? await readBody(request) : ''
      if (body === undefined) return void response.writeHead(413, { connection: 'close' }).end()
      const headers = Object.entries(request.headers).map(([name, value = '']): [string, string] => [
        name,
        value.toString(),
      ])
      const transport = await transportFor(request)
      const answer = await transport.handleRequest(
        new Request('http://127.0.0.1/mcp', { method: request.method ?? 'GET', headers }),
        { parsedBody: parseJson(body) ?? null },
      )
      await pass(answer, response)
      // The transport ends the stream of an open call like that of an answered one, and its agent would wait for ever.
      if (request.method === 'POST' && dropped.has(transport)) response.destroy()
      else response.end()
    },
    close() {
      for (const id of transports.keys()) drop(id)
    },
  }
}

async function readBody(request: IncomingMessage): Promise<string | undefined> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > maxBodyBytes) return undefined
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}

async function pass({ status, headers, body }: Response, response: ServerResponse): Promise<void> {
  response.writeHead(status, Object.fromEntries(headers))
  if (body) {
    // Most calls end at once, and then the head, the answer and the end leave as one packet.
    const flushing = setImmediate(() => response.flushHeaders())
    const reader = body.getReader()
    // The transport allows one standing stream per session, and must hear that this one is over.
    const cancel = () => void reader.cancel().catch(() => {})
    if (response.closed) cancel()
    else response.once('close', cancel)
    for (let read = await reader.read(); !read.done; read = await reader.read()) response.write(read.value)
    clearImmediate(flushing)
  }
}
