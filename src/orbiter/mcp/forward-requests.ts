import type { IncomingHttpHeaders, IncomingMessage, Server, ServerResponse } from 'node:http'
import { isRecord, parseJson } from '#common/json/read.ts'
import { isLocalRequest } from '#common/server/local-request.ts'
import { log } from '../log.ts'
import { bringsAgentToken, type AgentTokens } from './agent-tokens.ts'
import type { Upstream } from './upstream.ts'

// An import would load the WebSocket client with it, which takes more memory than the whole Orbiter.
const { createServer, request: ask } = process.getBuiltinModule('node:http')

/** How much all requests that are held may take together, as while no back end runs. */
const maxHeldBytes = 64 * 1024 * 1024
const sessionHeader = 'mcp-session-id'
const versionHeader = 'mcp-protocol-version'
/** Headers that tell about one connection. They aren't passed on, since ours to the back end is another. */
const ownHeaders = [
  'host',
  'connection',
  'keep-alive',
  'transfer-encoding',
  'content-length',
  'te',
  'upgrade',
  'expect',
]

/**
 * An MCP session as the agent knows it, and its counterpart in the back end of the day. A new back end knows nothing of
 * it, and few agents would start a session anew: the forwarder says what the agent said at its beginning.
 */
interface SessionPair {
  opening: { headers: IncomingHttpHeaders; body: Uint8Array }
  upstreamId: string
  reopening?: Promise<void>
}

export function createForwardingServer(upstream: Upstream, tokens: AgentTokens): Server {
  const pairs = new Map<string, SessionPair>()
  const held = { bytes: 0 }
  return createServer((request, response) => {
    // Before the body is read: every program on this machine reaches this port, and every web page.
    const isLocal = isLocalRequest(request.headers)
    if (!isLocal || !bringsAgentToken(request.headers.authorization, tokens)) {
      response.writeHead(isLocal ? 401 : 403, { connection: 'close' }).end()
      return
    }
    void forward({ request, response, upstream, pairs, held }).catch((err: unknown) => {
      if (response.destroyed) return
      if (!(err instanceof HeldTooMuchError)) log('could not forward an MCP request', err)
      if (!response.headersSent) response.writeHead(err instanceof HeldTooMuchError ? 413 : 502)
      response.end()
    })
  })
}

interface Exchange {
  request: IncomingMessage
  response: ServerResponse
  upstream: Upstream
  pairs: Map<string, SessionPair>
  held: { bytes: number }
}

async function forward(exchange: Exchange): Promise<void> {
  const { request, response, upstream, pairs } = exchange
  const gone = new AbortController()
  response.once('close', () => gone.abort())
  const body = await readBody(exchange)
  const id = request.headers[sessionHeader]
  const pair = typeof id === 'string' ? pairs.get(id) : undefined

  for (let isReopened = false; ;) {
    const port = await upstream.get(gone.signal)
    const sessionId = pair?.upstreamId
    const headers = { ...request.headers, ...(sessionId && { [sessionHeader]: sessionId }) }
    let answer: IncomingMessage
    try {
      answer = await send({ port, method: request.method, path: request.url, headers, signal: gone.signal }, body)
    } catch (err) {
      if ((err as NodeJS.ErrnoException).code !== 'ECONNREFUSED') return answerLost(response, body)
      // Nothing was sent, so it can wait for the next back end.
      upstream.lose(port)
      continue
    }
    if (answer.statusCode === 404 && pair && !isReopened) {
      isReopened = true
      answer.resume()
      if (pair.upstreamId === sessionId) await reopen(pair, port, request)
      continue
    }

    const givenId = answer.headers[sessionHeader]
    if (id === undefined && typeof givenId === 'string') {
      pairs.set(givenId, { opening: { headers: request.headers, body }, upstreamId: givenId })
    }
    if (typeof id === 'string' && request.method === 'DELETE') pairs.delete(id)
    return pass(answer, response, body, pair && { [sessionHeader]: id })
  }
}

/** Several requests may find at once that the back end is a new one. */
async function reopen(pair: SessionPair, port: number, { url: path, headers }: IncomingMessage): Promise<void> {
  const open = async () => {
    const { opening } = pair
    const answer = await send({ port, method: 'POST', path, headers: opening.headers }, opening.body)
    answer.resume()
    const id = answer.headers[sessionHeader]
    if (typeof id !== 'string') return
    pair.upstreamId = id
    const version = headers[versionHeader]
    const own = { ...opening.headers, [sessionHeader]: id, ...(version && { [versionHeader]: version }) }
    const initialized = Buffer.from('{"jsonrpc":"2.0","method":"notifications/initialized"}')
    ;(await send({ port, method: 'POST', path, headers: own }, initialized)).resume()
  }
  await (pair.reopening ??= open().finally(() => delete pair.reopening))
}

interface Target {
  port: number
  method: string | undefined
  path: string | undefined
  headers: IncomingHttpHeaders
  signal?: AbortSignal
}

function send({ headers, ...target }: Target, body: Uint8Array): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const length = body.length > 0 && { 'content-length': String(body.length) }
    // A connection of its own: one that was kept may be to a back end that is gone, and then nobody knows what arrived.
    const options = {
      ...target,
      host: '127.0.0.1',
      headers: { ...withoutOwn(headers), ...length },
      agent: false as const,
    }
    ask(options, resolve).on('error', reject).end(body)
  })
}

/** Passes an answer on while it comes. One that breaks off is ended with an error that the agent understands. */
function pass(answer: IncomingMessage, response: ServerResponse, body: Uint8Array, more?: IncomingHttpHeaders): void {
  response.writeHead(answer.statusCode ?? 502, { ...withoutOwn(answer.headers), ...more })
  response.flushHeaders()
  answer.pipe(response, { end: false })
  answer.once('end', () => response.end())
  answer.once('error', () => {
    const error = answer.headers['content-type']?.startsWith('text/event-stream') && lostAnswer(body)
    if (error) response.end(`event: message\ndata: ${error}\n\n`)
    else response.destroy()
  })
}

function answerLost(response: ServerResponse, body: Uint8Array): void {
  const error = lostAnswer(body)
  if (error) response.writeHead(200, { 'content-type': 'application/json' }).end(error)
  else response.writeHead(502).end()
}

/** What an agent is told about a call whose back end went away; nothing for a message that expects no answer. */
function lostAnswer(body: Uint8Array): string | null {
  const call = parseJson(Buffer.from(body).toString())
  if (!isRecord(call) || call.id === undefined) return null
  const message = 'Orvane was restarted during this call. Find out whether it took effect before you repeat it.'
  return JSON.stringify({ jsonrpc: '2.0', id: call.id, error: { code: -32_000, message } })
}

/** The body counts as held until its exchange is over. */
async function readBody({ request, response, held }: Exchange): Promise<Uint8Array> {
  const chunks: Buffer[] = []
  let size = 0
  response.once('close', () => void (held.bytes -= size))
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    if (response.closed) throw new Error('The agent gave the request up')
    if (held.bytes + chunk.length > maxHeldBytes) throw new HeldTooMuchError()
    size += chunk.length
    held.bytes += chunk.length
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

class HeldTooMuchError extends Error {}

const withoutOwn = (headers: IncomingHttpHeaders) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !ownHeaders.includes(name)))
