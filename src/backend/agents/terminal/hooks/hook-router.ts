import { timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { isRecord, parseJson, type JsonRecord } from '#common/json/read.ts'
import { isLocalRequest } from '#common/server/local-request.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** The open end of one request to the hook server. */
export interface HookReply {
  /** Answers the request. Without a body, the hook prints nothing. */
  send(body?: JsonRecord): void
  /**
   * Tells the caller to wait, and to ask again should the back end go. `onHangUp` is called when the caller goes first.
   */
  hold(onHangUp: () => void): void
  /** Tells the caller to ask again, because the session is not found again yet. */
  askAgainLater(): void
}

export type HookRoutes = Record<string, (body: JsonRecord, reply: HookReply) => void | Promise<void>>

export const nativeHooksPath = '/agents/native-hooks'

/** The largest request that is read. A hook gets a tool's whole input and output. */
const maxBodyBytes = 32 * 1024 * 1024
const maxSealedBodyBytes = 2 * 1024 * 1024

export function createHookRouter(
  routes: HookRoutes,
  { token, proof, logger }: { token: string; proof: string; logger: ScopedLogger },
): RequestListener {
  const expected = Buffer.from(`Bearer ${token}`)

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    if (!isLocalRequest(request.headers)) return response.writeHead(403).end()
    const path = request.url ?? ''
    // Sealed requests prove themselves.
    const isSealed = path === nativeHooksPath
    const given = Buffer.from(request.headers.authorization ?? '')
    const hasToken = given.length === expected.length && timingSafeEqual(given, expected)
    if (!hasToken && !isSealed) return response.writeHead(401).end()
    if (hasToken) response.setHeader('x-orvane-proof', proof)
    if (request.method !== 'POST' || !Object.hasOwn(routes, path)) return response.writeHead(404).end()
    const body = await readBody(request, isSealed ? maxSealedBodyBytes : maxBodyBytes)
    if (!isRecord(body)) return response.writeHead(400).end()
    return routes[path]!(body, replyOf(response))
  }

  return (request, response) => {
    handle(request, response).catch((err: unknown) => {
      logger.warn('hook request failed', { path: request.url, err })
      if (!response.headersSent) response.writeHead(500)
      response.end()
    })
  }
}

function readBody(request: IncomingMessage, maxBytes: number): Promise<unknown> {
  const { promise, resolve } = Promise.withResolvers<unknown>()
  const chunks: Buffer[] = []
  let size = 0
  request.on('data', (chunk: Buffer) => {
    size += chunk.length
    if (size <= maxBytes) chunks.push(chunk)
  })
  request.on('end', () => resolve(size > maxBytes ? undefined : parseJson(Buffer.concat(chunks).toString('utf8'))))
  request.on('error', () => resolve(undefined))
  return promise
}

const json = { 'content-type': 'application/json' }

function replyOf(response: ServerResponse): HookReply {
  return {
    send(body) {
      if (response.writableEnded) return
      if (response.headersSent) response.end(JSON.stringify(body ?? {}))
      else if (body) response.writeHead(200, json).end(JSON.stringify(body))
      else response.writeHead(204).end()
    },
    hold(onHangUp) {
      response.writeHead(200, json).flushHeaders()
      response.on('close', () => {
        if (!response.writableEnded) onHangUp()
      })
    },
    askAgainLater: () => void response.writeHead(503).end(),
  }
}
