import { Agent, request as sendRequest, type IncomingMessage, type ServerResponse } from 'node:http'
import { Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { desktopIdHeader, parseServerVersion, serverPaths, type ServerVersion } from '#common/server/http.ts'
import { parseJson } from '#common/json/read.ts'

/** Opens a connection to a port of this machine, behind which a tunnel leads to the server. */
export type Dial = (port: number) => Socket

const maxSockets = 32
const idleSocketMs = 30_000

/** Keeps connections to one tunnel open for further requests, until the tunnel is replaced. */
export class UpstreamAgent extends Agent {
  readonly #dial: Dial
  #isRetired = false

  constructor(dial: Dial) {
    super({ keepAlive: true, maxSockets, timeout: idleSocketMs })
    this.#dial = dial
  }

  override createConnection(options: { port?: number | string | null }): Duplex {
    if (this.#isRetired) return deadSocket(new Error('Upstream pool retired'))
    try {
      return this.#dial(Number(options.port))
    } catch (err) {
      return deadSocket(err as Error)
    }
  }

  override keepSocketAlive(socket: Duplex): boolean {
    return !this.#isRetired && !socket.destroyed && Boolean(super.keepSocketAlive(socket))
  }

  retire(): void {
    this.#isRetired = true
    for (const sockets of Object.values(this.freeSockets)) sockets?.forEach((socket) => socket.destroy())
  }
}

/** A socket that fails at once, so that the failure reaches the request in the usual way. */
function deadSocket(err: Error): Socket {
  const socket = new Socket()
  process.nextTick(() => socket.destroy(err))
  return socket
}

export interface ForwardStatistics {
  /** Milliseconds until the server began to answer. */
  upstreamMs?: number
  bytesUp: number
  bytesDown: number
}

export interface ForwardOptions {
  port: number
  agent: Agent
  /** Names this installation, by which the server knows its own windows. */
  desktopId: string
  /** Keeps the answer out of the browser's cache. */
  noStore: boolean
}

const retrySafe = new Set(['GET', 'HEAD', 'OPTIONS'])
const ofOneConnection = new Set(['connection', 'keep-alive', 'proxy-connection', 'transfer-encoding', 'upgrade', 'te'])

/** The headers as they were written. To leave them alone also costs the least. */
function passOn(rawHeaders: readonly string[]): string[] {
  const kept: string[] = []
  for (let at = 0; at < rawHeaders.length; at += 2) {
    const name = rawHeaders[at]!.toLowerCase()
    if (!ofOneConnection.has(name) && name !== desktopIdHeader) kept.push(rawHeaders[at]!, rawHeaders[at + 1]!)
  }
  return kept
}

const hasBody = ({ headers }: IncomingMessage) =>
  headers['transfer-encoding'] !== undefined || Number(headers['content-length'] ?? 0) > 0

/** Passes a request of a window on to the server, and its answer back. Resolves when the exchange is over. */
export function forwardHttpRequest(
  request: IncomingMessage,
  response: ServerResponse,
  { port, agent, desktopId, noStore }: ForwardOptions,
): Promise<ForwardStatistics> {
  const statistics: ForwardStatistics = { bytesUp: 0, bytesDown: 0 }
  if (response.closed) return Promise.resolve(statistics)
  const { promise, resolve } = Promise.withResolvers<ForwardStatistics>()
  const isRetrySafe = retrySafe.has(request.method ?? '') && !hasBody(request)
  const headers = [...passOn(request.rawHeaders), desktopIdHeader, desktopId]
  // A body of unknown length goes on as it came.
  if (request.headers['transfer-encoding']) headers.push('Transfer-Encoding', 'chunked')
  const startedAt = performance.now()
  let hasRetried = false
  let upstream = send()

  function send() {
    const attempt = sendRequest({
      host: '127.0.0.1',
      port,
      agent,
      method: request.method,
      path: request.url,
      headers,
      setHost: false,
    })
    attempt.on('response', (answer) => {
      statistics.upstreamMs = performance.now() - startedAt
      const sent = passOn(answer.rawHeaders)
      if (noStore) sent.push('Cache-Control', 'no-store')
      try {
        response.writeHead(answer.statusCode ?? 502, answer.statusMessage, sent)
      } catch {
        attempt.destroy()
        request.socket.destroy()
        return
      }
      answer.on('data', (bytes: Buffer) => (statistics.bytesDown += bytes.length))
      answer.on('error', () => response.destroy())
      answer.pipe(response)
    })
    attempt.on('error', () => {
      if (response.headersSent) return void response.destroy()
      if (isRetrySafe && !hasRetried && attempt.reusedSocket && !response.closed) {
        // The server had closed that connection, and has seen nothing of the request.
        hasRetried = true
        upstream = send()
      } else request.socket.destroy()
    })
    attempt.on('close', () => {
      if (attempt === upstream && !response.headersSent) request.socket.destroy()
    })
    if (isRetrySafe) attempt.end()
    return attempt
  }

  request.on('data', (bytes: Buffer) => (statistics.bytesUp += bytes.length))
  response.on('close', () => {
    if (!response.writableFinished) upstream.destroy()
    resolve(statistics)
  })
  if (!isRetrySafe) request.pipe(upstream)
  return promise
}

/** Connects the sockets of an upgraded request with each other, byte for byte. */
export function spliceUpgrade(
  { method, url, httpVersion, rawHeaders }: IncomingMessage,
  windowSocket: Socket,
  head: Buffer,
  daemonSocket: Socket,
  desktopId: string,
): void {
  const headers = rawHeaders.flatMap((name, index) =>
    index % 2 === 0 && name.toLowerCase() !== desktopIdHeader ? [`${name}: ${rawHeaders[index + 1]}`] : [],
  )
  const lines = [`${method} ${url} HTTP/${httpVersion}`, ...headers, `${desktopIdHeader}: ${desktopId}`, '', '']
  daemonSocket.write(lines.join('\r\n'), 'latin1')
  if (head.length > 0) daemonSocket.write(head)
  const end = () => {
    windowSocket.destroy()
    daemonSocket.destroy()
  }
  windowSocket.on('error', end)
  daemonSocket.on('error', end)
  // What a tunnel takes along when it breaks tells its other side of no end. What has arrived still goes on.
  windowSocket.on('close', () => daemonSocket.destroySoon())
  daemonSocket.on('close', () => windowSocket.destroySoon())
  windowSocket.pipe(daemonSocket).pipe(windowSocket)
}

export type VersionVerdict = 'unreachable' | 'unknown' | ServerVersion

const maxVersionBytes = 64 * 1024

/** Asks the server for its version. Never fails. */
export function probeRemoteVersion(
  { port, dial }: { port: number; dial: Dial },
  timeoutMs: number,
): Promise<VersionVerdict> {
  return new Promise((resolve) => {
    const settle = (verdict: VersionVerdict) => {
      clearTimeout(timer)
      resolve(verdict)
      request.destroy()
    }
    const timer = setTimeout(() => settle('unreachable'), timeoutMs).unref()
    const request = sendRequest({
      host: '127.0.0.1',
      port,
      path: serverPaths.version,
      createConnection: () => dial(port),
    })
    request.on('error', () => settle('unreachable'))
    request.on('response', (answer) => {
      if (answer.statusCode !== 200) return settle('unknown')
      let text = ''
      answer.setEncoding('utf8')
      answer.on('data', (part: string) => {
        text += part
        if (text.length > maxVersionBytes) settle('unknown')
      })
      answer.on('error', () => settle('unknown'))
      answer.on('end', () => settle(parseServerVersion(parseJson(text)) ?? 'unknown'))
    })
    request.end()
  })
}
