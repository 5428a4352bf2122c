import { request as requestHttp, type IncomingMessage, type ServerResponse } from 'node:http'
import { request as requestHttps } from 'node:https'
import { connect as connectTcp } from 'node:net'
import type { Duplex } from 'node:stream'
import { connect as connectTls } from 'node:tls'

// While somebody works on the pages, a development server builds them on the fly and we pass requests on to it.

export interface ProxyFailure {
  path: string
  phase: 'request' | 'response'
  status?: number
  code?: string
  reusedSocket: boolean
  elapsedMs: number
}

/** Passes a request to the development server. Resolves when the exchange has ended. */
export function proxyDevServer(
  origin: URL,
  request: IncomingMessage,
  response: ServerResponse,
  onFailure?: (failure: ProxyFailure) => void,
): Promise<void> {
  const startedAt = performance.now()
  const path = request.url ?? '/'
  const { promise, resolve } = Promise.withResolvers<void>()
  let isReported = false
  const report = (failure: Pick<ProxyFailure, 'phase' | 'status' | 'code'>) => {
    if (isReported) return
    isReported = true
    const elapsedMs = performance.now() - startedAt
    try {
      onFailure?.({ path, ...failure, reusedSocket: upstream.reusedSocket, elapsedMs })
    } catch {
      // Watching must not change what is watched.
    }
  }

  const send = origin.protocol === 'https:' ? requestHttps : requestHttp
  // The path goes as it came: resolved against the origin, `//elsewhere/` would be another server.
  const upstream = send(origin, {
    path,
    method: request.method,
    headers: { ...request.headers, host: origin.host },
  })
  upstream.on('response', (answer) => {
    const { statusCode: status = 502 } = answer
    if (status >= 400 && status !== 404) report({ phase: 'response', status })
    answer.on('error', (err: NodeJS.ErrnoException) => {
      report({ phase: 'response', code: err.code })
      response.destroy()
    })
    response.writeHead(status, answer.headers)
    answer.pipe(response)
  })
  upstream.on('error', (err: NodeJS.ErrnoException) => {
    if (response.destroyed) return
    report({ phase: response.headersSent ? 'response' : 'request', code: err.code })
    if (response.headersSent) response.destroy()
    else response.writeHead(502, { 'Content-Type': 'text/plain; charset=utf-8' }).end('Dev server unavailable')
  })
  response.on('close', () => {
    upstream.destroy()
    resolve()
  })
  request.pipe(upstream)
  return promise
}

export function proxyUpgrade(origin: URL, request: IncomingMessage, socket: Duplex, head: Buffer): void {
  const isTls = origin.protocol === 'https:'
  const port = Number(origin.port) || (isTls ? 443 : 80)
  // An address in brackets is IPv6, which sockets take without them.
  const host = origin.hostname.replace(/^\[|\]$/g, '')
  const upstream = isTls ? connectTls({ host, port, servername: host }) : connectTcp({ host, port })

  const headers = request.rawHeaders.flatMap((name, index) =>
    index % 2 === 0 ? [`${name}: ${request.rawHeaders[index + 1]}`] : [],
  )
  upstream.write([`${request.method} ${request.url} HTTP/1.1`, ...headers, '', ''].join('\r\n'))
  upstream.write(head)
  for (const side of [socket, upstream]) {
    const end = () => {
      socket.destroy()
      upstream.destroy()
    }
    side.on('error', end).on('close', end)
  }
  socket.pipe(upstream).pipe(socket)
}
