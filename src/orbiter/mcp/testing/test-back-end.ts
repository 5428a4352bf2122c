/*
 * Plays a back end's MCP end over real HTTP, with sessions that live only in its own memory. A
 * request passes the token check and the session check before it is noted in heard; then its
 * method decides between silence, an unfinished stream, an event stream and plain JSON. Tests read
 * heard to see what arrived and use kill to cut off whatever is still open.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

/** For tests: the MCP end of a back end, which knows only the sessions that were opened with it. */
export interface TestBackEnd extends AsyncDisposable {
  port: number
  /** The methods that reached it, by session. */
  heard: string[]
  /** Ends at once, as when the back end is killed. */
  kill(): Promise<void>
}

export async function startTestBackEnd(name: string): Promise<TestBackEnd> {
  const heard: string[] = []
  const sessions = new Map<string, number>()

  const server = createServer(async (request, response) => {
    // A GET has an empty body, and a body of "null" parses to null; both end up as an empty call.
    const { method, id, params } = (JSON.parse((await text(request)) || '{}') ?? {}) as Call
    const given = request.headers['mcp-session-id'] as string | undefined
    const session = method === 'initialize' ? randomUUID() : given
    // Sessions are numbered from 1 in the order they open, so that tests can name them although
    // their ids are random.
    if (method === 'initialize') sessions.set(session!, sessions.size + 1)
    const number = sessions.get(session ?? '')
    if (request.headers.authorization !== 'Bearer right') return response.writeHead(401).end()
    if (number === undefined) return response.writeHead(404).end()
    heard.push(`${number} ${method ?? request.method}${versionOf(request)}`)

    if (method === 'never') return
    if (method === 'break') return response.writeHead(200, { 'content-type': 'text/event-stream' }).write(': wait\n\n')
    if (request.method === 'GET') {
      response.writeHead(200, { 'content-type': 'text/event-stream' })
      // One event in two data lines: a reader has to join them with a line break to get valid
      // JSON.
      return response.write('data: {"jsonrpc":"2.0",\ndata: "method":"news"}\n\n')
    }
    // A message without an id is a notification and gets no result. The test must be for
    // undefined, as 0 is a valid id.
    if (id === undefined) return response.writeHead(202).end()
    const result = method === 'initialize' ? { protocolVersion: '2025-06-18' } : { by: name, params }
    const answer = JSON.stringify({ jsonrpc: '2.0', id, result })
    response.setHeader('mcp-session-id', session!)
    if (method === 'initialize') {
      response.setHeader('content-type', 'text/event-stream')
      return response.end(`event: message\ndata: ${answer}\n\n`)
    }
    response.setHeader('content-type', 'application/json')
    return response.end(answer)
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const kill = async () => {
    // Closing alone waits for open connections, and those of "never" and "break" don't end by
    // themselves. A second kill, as on disposal, also completes, because resolve takes the error
    // of a server that is already closed.
    server.closeAllConnections()
    await new Promise((resolve) => server.close(resolve))
  }
  return { port: (server.address() as AddressInfo).port, heard, kill, [Symbol.asyncDispose]: kill }
}

interface Call {
  method?: string
  id?: number
  params?: unknown
}

const versionOf = ({ headers }: IncomingMessage) =>
  headers['mcp-protocol-version'] ? ` (${headers['mcp-protocol-version'] as string})` : ''
