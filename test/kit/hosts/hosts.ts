import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createTlsServer } from 'node:https'
import type { AddressInfo, Socket } from 'node:net'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { createRecordingLogger, type RecordedLine } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createHttpClient, type HttpClient } from '#backend/providers/clients/core/http-client.ts'
import { createLoggedNotices, type ApiClientContext } from '#backend/providers/clients/frame/context.ts'
import { parseJson } from '#common/json/read.ts'
import { temporaryFolder } from '../folders.ts'
import type { HostAnswer, HostRequest, StandIn } from './stand-in.ts'

/**
 * What a host does in place of its usual answer. `hang` never answers, `cut` drops the connection, and `cut-after`
 * drops it once the stand-in has done its work. A function may wait, or change what `usual` answers.
 */
export type Fault =
  | HostAnswer
  | 'hang'
  | 'cut'
  | 'cut-after'
  | ((request: HostRequest, usual: () => Promise<HostAnswer>) => HostAnswer | Promise<HostAnswer>)

/** A text fits a request whose address or body holds it. */
export type RequestTest = string | ((request: HostRequest) => boolean)

/** Stand-ins under their real names: behind a proxy, with TLS and a certificate of their own. */
export interface TestHosts extends AsyncDisposable {
  /** The real HTTP client, led here. */
  readonly http: HttpClient
  /** What the app-level clients need; their notices arrive in `notices`. */
  readonly context: ApiClientContext
  readonly notices: RecordedLine[]
  /** Leads a real process here, and git too: `startServer({ env: hosts.env })`. */
  readonly env: Record<string, string>
  /**
   * Lets a back end in the test's own process trust the hosts: it reads `env`, but no longer its certificates. Answers
   * what ends the trust.
   */
  trustInThisProcess(): () => void
  /** Every request so far, oldest first. */
  readonly requests: HostRequest[]
  requestsTo(test: RequestTest): HostRequest[]
  /** Lets `skip` fitting requests pass, then spoils `times` of them, or all. Answers what ends the fault. */
  intercept(test: RequestTest, fault: Fault, options?: { skip?: number; times?: number }): () => void
}

/** A name that no stand-in answers to is unreachable. `timeoutMs` is the time limit of `http`. */
export async function startHosts(standIns: StandIn[], { timeoutMs }: { timeoutMs?: number } = {}): Promise<TestHosts> {
  const byName = new Map(standIns.flatMap((standIn) => standIn.hostNames.map((name) => [name, standIn] as const)))
  const folder = temporaryFolder()
  const { key, cert, certPath } = createCertificate(folder.path, [...byName.keys()])
  const requests: HostRequest[] = []
  const faults = new Set<{ test: RequestTest; fault: Fault; skip: number; times: number }>()

  function takeFault(request: HostRequest): Fault | undefined {
    for (const entry of faults) {
      if (!fits(entry.test, request) || entry.skip-- > 0) continue
      if (--entry.times === 0) faults.delete(entry)
      return entry.fault
    }
    return undefined
  }

  async function serve(protocol: string, incoming: IncomingMessage, outgoing: ServerResponse) {
    const body = await buffer(incoming)
    const url = new URL(incoming.url ?? '/', `${protocol}//${incoming.headers.host}`)
    const request: HostRequest = {
      method: incoming.method ?? 'GET',
      url,
      headers: incoming.headers,
      body,
      json: parseJson(String(body)),
    }
    requests.push(request)
    outgoing.once('close', () => (request.wasGivenUp = !outgoing.writableFinished))
    const usual = async () => (await byName.get(url.hostname)?.handle(request)) ?? { status: 502 }
    const fault = takeFault(request)
    if (fault === 'hang') return
    if (fault === 'cut-after') await usual()
    if (fault === 'cut' || fault === 'cut-after') incoming.socket.destroy()
    else await send(outgoing, typeof fault === 'function' ? await fault(request, usual) : (fault ?? (await usual())))
  }

  const listener = (protocol: string) => (incoming: IncomingMessage, outgoing: ServerResponse) => {
    serve(protocol, incoming, outgoing).catch((err: unknown) => {
      if (outgoing.headersSent) outgoing.destroy()
      else void send(outgoing, { status: 500, json: { message: `The stand-in failed: ${(err as Error).stack}` } })
    })
  }
  const plain = createServer(listener('http:'))
  const secure = createTlsServer({ key, cert }, listener('https:'))
  const sockets = new Set<Socket>()
  plain.on('connection', (socket) => sockets.add(socket.setNoDelay().on('error', () => {})))
  plain.on('connect', ({ url = '' }, socket) => {
    const [name = '', port] = url.split(':')
    if (!byName.has(name)) return void socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
    socket.write('HTTP/1.1 200 Connection Established\r\n\r\n')
    ;(port === '80' ? plain : secure).emit('connection', socket)
  })
  await once(plain.listen(0, '127.0.0.1'), 'listening')

  const proxy = `http://127.0.0.1:${(plain.address() as AddressInfo).port}`
  const proxies = { HTTPS_PROXY: proxy, HTTP_PROXY: proxy, NO_PROXY: 'localhost,127.0.0.1' }
  const env = {
    ...proxies,
    ...Object.fromEntries(Object.entries(proxies).map(([name, value]) => [name.toLowerCase(), value])),
    NODE_EXTRA_CA_CERTS: certPath,
    GIT_SSL_CAINFO: certPath,
  }
  const http = createHttpClient({ env, ca: cert, timeoutMs })
  const { logger, lines } = createRecordingLogger()

  return {
    http,
    context: { http, hooks: { ui: createLoggedNotices(logger) } },
    notices: lines,
    env,
    trustInThisProcess() {
      const before = getCACertificates()
      setDefaultCACertificates([cert])
      return () => setDefaultCACertificates(before)
    },
    requests,
    requestsTo: (test) => requests.filter((request) => fits(test, request)),
    intercept(test, fault, { skip = 0, times = Infinity } = {}) {
      const entry = { test, fault, skip, times }
      faults.add(entry)
      return () => void faults.delete(entry)
    },
    async [Symbol.asyncDispose]() {
      await http[Symbol.asyncDispose]()
      for (const socket of sockets) socket.destroy()
      plain.close()
      folder.remove()
    },
  }
}

const fits = (test: RequestTest, request: HostRequest) =>
  typeof test === 'string' ? request.url.href.includes(test) || request.body.includes(test) : test(request)

async function send(outgoing: ServerResponse, { status = 200, headers, json, body }: HostAnswer): Promise<void> {
  outgoing.writeHead(status, { ...(json !== undefined && { 'content-type': 'application/json' }), ...headers })
  if (json !== undefined) outgoing.end(JSON.stringify(json))
  else if (body === undefined || typeof body === 'string' || body instanceof Uint8Array) outgoing.end(body)
  else await pipeline(Readable.from(body), outgoing)
}

/** Makes a certificate that vouches for itself, so its file is also the authority to trust. */
export function createCertificate(folder: string, hostNames: readonly string[]) {
  const [keyPath, certPath] = [join(folder, 'key.pem'), join(folder, 'cert.pem')]
  const names = ['IP:127.0.0.1', ...hostNames.map((name) => `DNS:${name}`)].join(',')
  const request = 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2 -subj /CN=stand-ins'
  const files = ['-keyout', keyPath, '-out', certPath]
  execFileSync('openssl', [...request.split(' '), '-addext', `subjectAltName=${names}`, ...files], { stdio: 'pipe' })
  return { key: readFileSync(keyPath, 'utf8'), cert: readFileSync(certPath, 'utf8'), certPath }
}
